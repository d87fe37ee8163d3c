import assert from 'node:assert/strict'
import { hostname } from 'node:os'
import { it } from 'node:test'
import { notOnWindows, simulateWindows } from '../../tests/platform.ts'
import { sha256 } from '../access/passwords.ts'
import { HardwareFingerprintService, hardwareFingerprintService } from './fingerprint.ts'

it('is computed once, with defaults for values that only Windows has', notOnWindows, () => {
  const { fingerprint, rawComponents, ...facts } = hardwareFingerprintService.getDeviceFingerprint()
  const cpuInfo = hardwareFingerprintService.getCpuInfo()
  assert.match(cpuInfo, /_\w+_\d+cores$/)
  assert.equal(
    rawComponents,
    `GUID:win-default-machine-guid||VOL:VOL-C-DEFAULT||CPU:${cpuInfo}||HOST:${hostname().toLowerCase()}`,
  )
  assert.equal(fingerprint, sha256(rawComponents))
  assert.match(facts.osInfo, /^Windows /)
  const again = hardwareFingerprintService.getDeviceFingerprint()
  assert.equal(again, hardwareFingerprintService.getDeviceFingerprint())
})

it('reads the output of Windows commands, in upper and lower case', notOnWindows, (test) => {
  const command = simulateWindows(test)
  command('reg', 'printf "\\r\\n    MachineGuid    REG_SZ    5C0FFEE0-12AB-4CDE-9F00-ABCDEF012345\\r\\n"')
  command('cmd', 'echo " Volume Serial Number is 1a2b-3c4d"')
  const service = new HardwareFingerprintService()
  const { machineGuid, volumeSerial } = service.getDeviceFingerprint()
  assert.deepEqual([machineGuid, volumeSerial], ['5c0ffee0-12ab-4cde-9f00-abcdef012345', '1A2B-3C4D'])

  command('reg', 'exit 1')
  command('cmd', 'echo " Volume in drive C has no label."')
  assert.equal(service.getWindowsMachineGuid(), 'win-default-machine-guid')
  assert.equal(service.getVolumeSerial(), 'VOL-C-DEFAULT')
})
