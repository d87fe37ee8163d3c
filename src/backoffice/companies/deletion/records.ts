import { randomUUID } from 'node:crypto'
import { companiesInScope } from '../../../../core/administrators.ts'
import { platformInquiriesDb } from '../../../db/central.ts'
import { centralDb, type Db } from '../../../db/connections.ts'
import { insertRow } from '../../../db/rows.ts'
import { and, inList, insertion } from '../../../db/sql.ts'
import type { Ctx } from '../../../http/context.ts'
import { inScope } from '../../frame.ts'

/** The record of a company that has been deleted for good. */
export interface Tombstone {
  id: string
  company_id: string
  company_name: string
  company_slug: string | null
  company_email: string | null
  deleted_by: string | null
  deleted_by_name: string | null
  deleted_at: string
  backup_reference: string | null
  backup_hash: string | null
  wipe_local_data: number
  /** The number of workstations that had worked for the company. */
  affected_devices_count: number
  confirmed_wiped_devices_count: number
  status: 'PENDING_DEVICE_CONFIRMATIONS' | 'COMPLETED'
  details_json: string | null
  created_at: string
  updated_at: string
  signed_wipe_command: string | null
}

/** A workstation of a deleted company, and whether it has confirmed that its data is deleted. */
export interface DeviceRecord {
  id: string
  tombstone_id: string
  company_id: string
  device_fingerprint: string
  device_name: string | null
  last_ip: string | null
  status: 'PENDING_CONFIRMATION' | 'CONFIRMED_DELETED'
  confirmed_at: string | null
  confirmation_ip: string | null
  created_at: string
  signed_wipe_command: string | null
}

/** A wipe command for all workstations of a deleted company. */
export interface PendingWipe {
  id: string
  company_id: string
  company_name: string
  tombstone_id: string
  device_fingerprint: string | null
  signed_wipe_command: string
  status: 'PENDING' | 'CONFIRMED_DELETED'
  confirmed_at: string | null
  confirmed_ip: string | null
  created_at: string
  updated_at: string
}

export const tombstoneOf = (companyId: string): Tombstone | undefined =>
  centralDb.get('SELECT * FROM company_deletion_tombstones WHERE company_id = ?', companyId)

export type NewTombstone = Omit<
  Tombstone,
  'deleted_at' | 'confirmed_wiped_devices_count' | 'created_at' | 'updated_at'
>
export type NewDeviceRecord = Pick<
  DeviceRecord,
  'device_fingerprint' | 'device_name' | 'last_ip' | 'signed_wipe_command'
>

/**
 * Records a deletion and its wipe commands. The platform file is authoritative. The vendor's central file
 * gets a copy, and a failure there does not stop the deletion.
 */
export function saveDeletion(tombstone: NewTombstone, devices: readonly NewDeviceRecord[]): void {
  const known = centralDb.all<Pick<DeviceRecord, 'id' | 'device_fingerprint'>>(
    'SELECT id, device_fingerprint FROM device_wipe_tombstones WHERE company_id = ?',
    tombstone.company_id,
  )
  const idOf = (fingerprint: string) =>
    known.find((device) => device.device_fingerprint === fingerprint)?.id ?? `dwt_${randomUUID()}`
  const records = devices.map((device) => ({ id: idOf(device.device_fingerprint), ...device }))
  const save = (file: Db) =>
    file.transaction(() => {
      saveTombstone(file, tombstone)
      queueWipe(file, tombstone)
      for (const record of records) saveDevice(file, tombstone, record)
    })
  save(centralDb)
  warnOnFailure(() => save(platformInquiriesDb))
}

/**
 * Columns that a repeated deletion overwrites, and columns that it overwrites only with values that are not
 * null.
 */
const OVERWRITTEN =
  'company_name company_slug company_email wipe_local_data affected_devices_count status details_json'
const OVERWRITTEN_IF_SET = 'backup_reference backup_hash signed_wipe_command'

function saveTombstone(file: Db, tombstone: NewTombstone): void {
  const { sql, params } = insertion('company_deletion_tombstones', { ...tombstone })
  const renewed = OVERWRITTEN.split(' ').map((column) => `${column} = excluded.${column}`)
  const completed = OVERWRITTEN_IF_SET.split(' ').map(
    (column) => `${column} = COALESCE(excluded.${column}, ${column})`,
  )
  // The central file may still have the tombstone of an earlier deletion that was undone.
  const { company_id, id } = tombstone
  file.run('DELETE FROM company_deletion_tombstones WHERE company_id = ? AND id <> ?', company_id, id)
  file.run(
    `${sql} ON CONFLICT (company_id) DO UPDATE
     SET ${[...renewed, ...completed].join(', ')}, updated_at = datetime('now')`,
    ...params,
  )
}

function queueWipe(file: Db, tombstone: NewTombstone): void {
  const { id, company_id, company_name, wipe_local_data, signed_wipe_command } = tombstone
  if (!wipe_local_data || !signed_wipe_command) return
  const wipe = { company_id, company_name, tombstone_id: id, signed_wipe_command }
  insertRow('pending_local_wipes', { id: `plw_${randomUUID()}`, ...wipe }, file)
}

function saveDevice(file: Db, tombstone: NewTombstone, device: NewDeviceRecord & { id: string }): void {
  const { sql, params } = insertion('device_wipe_tombstones', {
    ...device,
    device_name: device.device_name || 'Workstation',
    tombstone_id: tombstone.id,
    company_id: tombstone.company_id,
  })
  file.run(
    `${sql} ON CONFLICT (id) DO UPDATE
     SET signed_wipe_command = COALESCE(excluded.signed_wipe_command, signed_wipe_command)`,
    ...params,
  )
}

/** The deletions that an administrator may see, latest first, with the state of their workstations. */
export function getCompanyDeletionTombstones({ user }: Ctx) {
  const where = and(inScope('company_id', companiesInScope(user)))
  const tombstones = centralDb.all<Tombstone>(
    `SELECT * FROM company_deletion_tombstones WHERE ${where.sql} ORDER BY deleted_at DESC, rowid DESC`,
    ...where.params,
  )
  const ofCompanies = inList(
    'company_id',
    tombstones.map(({ company_id }) => company_id),
  )
  const rowsOf = <Row>(table: string) =>
    centralDb.all<Row>(`SELECT * FROM ${table} WHERE ${ofCompanies.sql}`, ...ofCompanies.params)
  const devices = Map.groupBy(rowsOf<DeviceRecord>('device_wipe_tombstones'), (row) => row.tombstone_id)
  const wipes = Map.groupBy(rowsOf<PendingWipe>('pending_local_wipes'), (row) => row.company_id)
  return tombstones.map((tombstone) => ({
    ...tombstone,
    devices: devices.get(tombstone.id) ?? [],
    pendingWipes: wipes.get(tombstone.company_id) ?? [],
  }))
}

/**
 * Removes the tombstones of companies that are active again from both files. Failures are only logged, so
 * that callers can go on reading.
 */
export function reconcileStaleTombstones(): void {
  for (const file of [centralDb, platformInquiriesDb]) warnOnFailure(() => removeStale(file))
}

function removeStale(file: Db): void {
  const deleted = file.all<{ id: string }>('SELECT company_id AS id FROM company_deletion_tombstones')
  if (deleted.length === 0) return
  const among = inList(
    'id',
    deleted.map(({ id }) => id),
  )
  const living = centralDb.all<{ id: string }>(
    `SELECT id FROM companies WHERE ${among.sql} AND COALESCE(status, '') NOT IN ('', 'DELETED')`,
    ...among.params,
  )
  if (living.length === 0) return
  const stale = inList(
    'company_id',
    living.map(({ id }) => id),
  )
  file.run(`DELETE FROM company_deletion_tombstones WHERE ${stale.sql}`, ...stale.params)
}

function warnOnFailure(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.warn('[BackOffice] Deletion records not updated:', (error as Error).message)
  }
}
