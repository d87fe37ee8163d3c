/*
 * The progress of a backup, a check or a restore. The work only reports when a new stage begins; within a
 * stage, the size of the file that is being written tells how much is done.
 */
import { statOf } from '../db/files.ts'

/** The names of the stages on screen and their shares of the time. */
const STAGES = {
  snapshot: { label: 'أخذ لقطة متسقة من قاعدة البيانات', share: 4 },
  pack: { label: 'كتابة ملف النسخة الاحتياطية', share: 3 },
  unpack: { label: 'قراءة ملف النسخة الاحتياطية', share: 2 },
  check: { label: 'فحص سلامة البيانات والسجلات', share: 3 },
  upgrade: { label: 'تجهيز البيانات للإصدار الحالي', share: 3 },
  copy: { label: 'نقل السجلات إلى قاعدة بيانات جديدة', share: 5 },
  exchange: { label: 'استبدال قاعدة البيانات', share: 1 },
}

export type StageName = keyof typeof STAGES

const STAGES_OF_OPERATION = {
  backup: ['snapshot', 'pack', 'unpack', 'check'],
  validate: ['unpack', 'check'],
  restore: ['unpack', 'check', 'upgrade', 'copy', 'exchange'],
} as const satisfies Record<string, readonly StageName[]>

export type Operation = keyof typeof STAGES_OF_OPERATION

export interface Stage {
  name: StageName
  /** The file that is being written and its expected size. */
  file?: string
  bytes?: number
}

export interface BackupProgress {
  operation: Operation
  /** The current stage, as shown to users. */
  label: string
  /** From 0 to 100. */
  percent: number
}

let listener: (stage: Stage) => void = () => {}

export function onStage(listen: (stage: Stage) => void): void {
  listener = listen
}

export const enterStage = (name: StageName, file?: string, bytes?: number): void =>
  listener({ name, file, bytes })

export function progressOf(operation: Operation, { name, file, bytes }: Stage): BackupProgress {
  const stageNames: readonly StageName[] = STAGES_OF_OPERATION[operation]
  const timeOf = (stages: readonly StageName[]) => stages.reduce((sum, stage) => sum + STAGES[stage].share, 0)
  const written = file && bytes ? Math.min(1, (statOf(file)?.size ?? 0) / bytes) : 0
  const done = timeOf(stageNames.slice(0, stageNames.indexOf(name))) + written * STAGES[name].share
  return { operation, label: STAGES[name].label, percent: Math.floor((done / timeOf(stageNames)) * 100) }
}
