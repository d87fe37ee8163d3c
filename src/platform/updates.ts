/**
 * There are no online updates. An installation keeps the release that was installed, and each check answers
 * that there is no newer one.
 */
import { dataConfigService } from '../db/dataLocation.ts'

export const CURRENT_VERSION = '1.0.0'

export function checkUpdate(clientVersion?: string) {
  const installed = clientVersion || dataConfigService.config.appVersion || CURRENT_VERSION
  return {
    currentVersion: installed,
    latestVersion: installed,
    hasUpdate: false,
    disabled: true,
    mandatory: false,
    releaseDate: '2026-10-08',
    message: 'Online software updates are disabled. System is operating on the official installed release.',
    safetyNotice: 'النظام يعمل على الإصدار المعتمد المستقر بدون تحديثات عبر الإنترنت.',
  }
}

export function applyUpdate(clientVersion?: string) {
  return {
    success: false,
    disabled: true,
    hasUpdate: false,
    currentVersion: clientVersion || CURRENT_VERSION,
    message: 'التحديث التلقائي عبر الإنترنت غير مفعل في هذا الإصدار.',
  }
}

/** Returns 1 if `a` is the later version, -1 if `b` is, and 0 if both are equal. */
export function compareVersions(a: unknown, b: unknown): -1 | 0 | 1 {
  const left = partsOf(a)
  const right = partsOf(b)
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0)
    if (difference !== 0) return difference > 0 ? 1 : -1
  }
  return 0
}

const partsOf = (version: unknown): number[] =>
  String(version)
    .split('.')
    .map((part) => Number.parseInt(part, 10) || 0)
