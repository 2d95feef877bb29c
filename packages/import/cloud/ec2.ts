/*
 * Lists the EC2 instances of one region by calling the query API directly and reading its XML
 * answers. Each page is requested, signed, read up to a size limit and parsed, and its token leads
 * to the next page until none is returned. Any failure rejects the whole call, so a caller never
 * receives the pages read so far as if they were the full list.
 */
import { errorWithText } from '#core-model/error-text'
import { internalError, VelmarchError } from '#core-model/errors'
import { AWS_REGION_RE } from '#core-model/hosts/hosts'
import { mapInSlices } from '#store/time-slice'
import { directChildren, findFirstDeep, parseXml, textOf, type XmlNode } from '../xml.ts'
import { type AwsCredentials, signAwsRequestV4 } from './aws-signature.ts'
import { readCapped } from './http.ts'

const API_VERSION = '2016-11-15'
const TIMEOUT_MS = 60_000
/** Enough for about 10,000 instances. */
const MAX_ANSWER_BYTES = 64 * 2 ** 20
/**
 * Ends the loop if the server keeps returning tokens.
 */
const MAX_PAGES = 200
const ERROR_EXCERPT = 500

export interface Ec2Instance {
  instanceId: string
  /** The value of the Name tag. */
  name?: string
  publicIp?: string
  privateIp?: string
  /** It may be started again, with other addresses. */
  isStopped?: boolean
}

export interface Ec2Options {
  now?: () => number
  signal?: AbortSignal
}

export function assertAwsRegion(region: string): void {
  // The region becomes part of the host name, so it is checked before any request. The error
  // quotes at most 64 characters of it.
  if (!AWS_REGION_RE.test(region)) throw errorWithText('VALIDATION_awsRegion', { region: region.slice(0, 64) })
}

/**
 * Lists all instances of a region that still exist. Throws if the list may be incomplete, because hosts of missing
 * instances are deleted.
 */
export async function describeInstances(
  http: typeof fetch,
  credentials: AwsCredentials,
  region: string,
  { now = Date.now, signal }: Ec2Options = {},
): Promise<Ec2Instance[]> {
  assertAwsRegion(region)
  // Regions in China have another domain: cn-north-1 gives ec2.cn-north-1.amazonaws.com.cn.
  const host = `ec2.${region}.amazonaws.com${region.startsWith('cn-') ? '.cn' : ''}`
  const pages: Ec2Instance[][] = []
  let nextToken: string | undefined
  do {
    // Reached only if a token is left after 200 pages. Returning what was read would make the
    // remaining instances look deleted.
    if (pages.length === MAX_PAGES) throw apiError(`went on for more than ${MAX_PAGES} pages`)
    // Instances that are shutting down or terminated match none of these states, so they count as
    // gone.
    const query = {
      Action: 'DescribeInstances',
      Version: API_VERSION,
      'Filter.1.Name': 'instance-state-name',
      'Filter.1.Value.1': 'running',
      'Filter.1.Value.2': 'pending',
      'Filter.1.Value.3': 'stopping',
      'Filter.1.Value.4': 'stopped',
      ...(nextToken && { NextToken: nextToken }),
    }
    // Signed anew for each page, because the token changes the query and the signature carries the
    // time.
    const { url, headers } = signAwsRequestV4({ host, query, region, service: 'ec2', credentials, time: now() })
    // The time limit applies to each page with its body, not to the whole listing. The caller's
    // signal can end it sooner.
    const ends = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])])
    const response = await http(url, { headers, redirect: 'error', signal: ends })
    // Read before the status is checked, because the error message quotes the start of the body.
    const body = await readCapped(response, MAX_ANSWER_BYTES, apiError('answered with too long a list'))
    if (response.status !== 200)
      throw apiError(`failed with status ${response.status}: ${body.slice(0, ERROR_EXCERPT)}`)
    const page = await parseDescribeInstancesXml(body)
    pages.push(page.instances)
    nextToken = page.nextToken
  } while (nextToken)
  return pages.flat()
}

export async function parseDescribeInstancesXml(xml: string) {
  const [answer] = directChildren(await parseXml(xml), 'DescribeInstancesResponse')
  const [reservations] = directChildren(answer, 'reservationSet')
  // The page of a proxy, or an incomplete response.
  if (!answer?.isClosed || !reservations) throw apiError('did not answer with a complete list of instances')
  // Instances are nested in reservations, which may hold several each. This makes one flat list of
  // them.
  const items = reservations.children.flatMap((item) => directChildren(findFirstDeep(item, 'instancesSet'), 'item'))
  const instances = await mapInSlices(items, instanceOf)
  return {
    instances: instances.filter((instance) => instance !== undefined),
    nextToken: textOf(directChildren(answer, 'nextToken')[0]),
  }
}

/**
 * An item without an id gives undefined, which the parser filters out. A missing Name tag only
 * leaves the name undefined.
 */
function instanceOf(item: XmlNode): Ec2Instance | undefined {
  const field = (node: XmlNode | undefined, tag: string) => textOf(findFirstDeep(node, tag))
  const instanceId = field(item, 'instanceId')
  if (!instanceId) return undefined
  const nameTag = directChildren(findFirstDeep(item, 'tagSet'), 'item').find((tag) => field(tag, 'key') === 'Name')
  const name = field(nameTag, 'value')
  // Looked up inside instanceState, because a tag called name could occur elsewhere in the item.
  const state = field(findFirstDeep(item, 'instanceState'), 'name')
  return {
    instanceId,
    name,
    publicIp: field(item, 'ipAddress'),
    privateIp: field(item, 'privateIpAddress'),
    isStopped: state === 'stopping' || state === 'stopped',
  }
}

function apiError(what: string): VelmarchError {
  return internalError('CLOUD_API_ERROR', `EC2 DescribeInstances ${what}`)
}
