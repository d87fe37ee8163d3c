import { spawn } from 'node:child_process'
import { dataConfigService } from '../db/dataLocation.ts'
import { statOf } from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'

/** Shows a folder in the file manager of the server's computer, if that runs Windows. */
export function openFolder(folderPath = dataConfigService.getDataPath()): { folderPath: string } {
  if (!statOf(folderPath)?.isDirectory()) throw new Refusal('المجلد المطلوب غير موجود.', { status: 404 })
  if (process.platform !== 'win32')
    throw new Refusal('لا يعمل جهاز الخادم بنظام ويندوز، فلا يمكن فتح المجلد عليه من هنا.')
  // Started without a shell, so that a folder name cannot contain a command.
  spawn('explorer.exe', [folderPath], { detached: true, stdio: 'ignore' })
    .on('error', (error) => console.warn('[Backup] Folder not shown:', error.message))
    .unref()
  return { folderPath }
}
