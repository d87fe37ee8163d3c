import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { arch, cpus, hostname, release } from 'node:os'

/**
 * Identifies the computer on which the server runs. Old backups can be opened only on the computer that has
 * created them.
 */
export interface DeviceFingerprint {
  /** The SHA-256 of `rawComponents`. */
  fingerprint: string
  machineGuid: string
  volumeSerial: string
  hostname: string
  cpuInfo: string
  osInfo: string
  appVersion: string
  rawComponents: string
}

const COMMAND_TIMEOUT_MS = 2000

export class HardwareFingerprintService {
  #known: DeviceFingerprint | undefined

  /** Computed only once, because the commands behind it block the process. */
  getDeviceFingerprint(): DeviceFingerprint {
    this.#known ??= this.#compute()
    return this.#known
  }

  getWindowsMachineGuid(): string {
    const key = String.raw`HKLM\SOFTWARE\Microsoft\Cryptography`
    const answer = runWindowsCommand('reg', ['query', key, '/v', 'MachineGuid'])
    return (
      /MachineGuid\s+REG_SZ\s+([\da-f-]+)/i.exec(answer)?.[1]?.toLowerCase() ?? 'win-default-machine-guid'
    )
  }

  getVolumeSerial(): string {
    const answer = runWindowsCommand('cmd', ['/d', '/c', 'vol C:'])
    return /[\da-f]{4}-[\da-f]{4}/i.exec(answer)?.[0].toUpperCase() ?? 'VOL-C-DEFAULT'
  }

  getCpuInfo(): string {
    const processors = cpus()
    return `${processors[0]?.model || 'Generic-CPU'}_${arch()}_${processors.length || 1}cores`
  }

  #compute(): DeviceFingerprint {
    const machineGuid = this.getWindowsMachineGuid()
    const volumeSerial = this.getVolumeSerial()
    const cpuInfo = this.getCpuInfo()
    const name = hostname() || 'Qorvelium-PC'
    const rawComponents = [
      `GUID:${machineGuid}`,
      `VOL:${volumeSerial}`,
      `CPU:${cpuInfo}`,
      `HOST:${name.toLowerCase()}`,
    ].join('||')
    return {
      fingerprint: createHash('sha256').update(rawComponents).digest('hex'),
      machineGuid,
      volumeSerial,
      hostname: name,
      cpuInfo,
      osInfo: `Windows ${release()} (${arch()})`,
      appVersion: '1.0.0',
      rawComponents,
    }
  }
}

export const hardwareFingerprintService = new HardwareFingerprintService()

/**
 * The output of a Windows command. It is empty on other systems, or if the command fails or takes too long.
 */
function runWindowsCommand(command: string, args: string[]): string {
  if (process.platform !== 'win32') return ''
  try {
    return execFileSync(command, args, {
      encoding: 'utf8',
      timeout: COMMAND_TIMEOUT_MS,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  } catch {
    return ''
  }
}
