import { SeverityIcon } from '../kit/display/SeverityIcon.tsx'
import { DashIcon, HistoryIcon, Spinner } from '../kit/icons.tsx'

/** The icon and text for each state of a host in a job on many hosts. */
export const HOST_MARKS = {
  waiting: <HistoryIcon className="text-subtle" />,
  connecting: <Spinner className="text-muted" />,
  uploading: <Spinner className="text-primary" />,
  downloading: <Spinner className="text-primary" />,
  running: <Spinner className="text-primary" />,
  done: <SeverityIcon severity="success" />,
  skipped: <DashIcon className="text-muted" />,
  cancelled: <DashIcon className="text-muted" />,
  'too-large': <SeverityIcon severity="warning" />,
  unknown: <SeverityIcon severity="warning" />,
  failed: <SeverityIcon severity="error" />,
}
