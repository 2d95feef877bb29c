/*
 * Describes a stored port forward in two layers: an object schema for the fields, and a refinement
 * of it that ties the destination to the kind.
 */
import { z } from 'zod'
import { Base, Id, Port } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'

export const ForwardKind = z.enum(['local', 'remote', 'dynamic'])
export type ForwardKind = z.infer<typeof ForwardKind>

/** Without the check that involves several fields, for schemas that are derived from this one. */
export const PortForwardRecord = Base.extend({
  type: z.literal('port_forward_rule'),
  label: boundedText(256),
  kind: ForwardKind,
  hostId: Id,
  bindAddress: boundedText(4096).default('127.0.0.1'),
  bindPort: Port,
  destHost: boundedText(4096).optional(),
  destPort: Port.optional(),
  autoStart: z.enum(['none', 'on-connect', 'on-app-start']),
})

/**
 * An empty `destHost` counts as missing, so a local rule with '' and 5432 fails. A dynamic rule
 * passes with or without a destination.
 */
export const PortForwardRule = PortForwardRecord.refine(
  ({ kind, destHost, destPort }) => kind === 'dynamic' || (Boolean(destHost) && destPort !== undefined),
  { message: 'Destination required', path: ['destHost'] },
)
export type PortForwardRule = z.infer<typeof PortForwardRule>
