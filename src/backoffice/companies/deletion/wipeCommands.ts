import { signWipeCommand } from '../../../platform/commands/wipes.ts'
import type { CompanyWorkstation } from '../../../platform/commands/workstations.ts'
import type { NewDeviceRecord, Tombstone } from './records.ts'

type Deletion = Pick<Tombstone, 'id' | 'company_id' | 'company_name' | 'wipe_local_data'>

/**
 * Signs the wipe commands for the workstations of a deleted company: one for all of them, and one for each.
 * If signing fails, the deletion continues and an earlier command stays valid.
 */
export function signWipeCommands(
  deletion: Deletion,
  workstations: readonly CompanyWorkstation[],
  earlier: string | null = null,
): { ofCompany: string | null; ofWorkstations: NewDeviceRecord[] } {
  const isWanted = Boolean(deletion.wipe_local_data)
  const ofCompany = (isWanted && signForCompany(deletion)) || earlier
  const ofWorkstations = workstations.map(({ device_fingerprint, device_name, last_ip }) => ({
    device_fingerprint,
    device_name,
    last_ip,
    signed_wipe_command: isWanted && ofCompany ? sign(deletion, device_fingerprint) : null,
  }))
  return { ofCompany, ofWorkstations }
}

function signForCompany(deletion: Deletion): string | null {
  try {
    return sign(deletion)
  } catch (error) {
    console.error('[BackOffice] Wipe command not signed:', error)
    return null
  }
}

const sign = ({ id, company_id, company_name }: Deletion, deviceFingerprint?: string): string =>
  signWipeCommand({ companyId: company_id, companyName: company_name, tombstoneId: id, deviceFingerprint })
    .signedToken
