import { machine } from '../core/machine.ts'
import { shell } from '../core/shellAccess.ts'

/** Asks the user where downloads go. Undefined when they chose no folder. */
export async function chooseDownloadFolder(title: string): Promise<string | undefined> {
  const { dialogs, app } = shell()
  const [folder] = await dialogs.showOpenDialog({
    title,
    buttonLabel: '下载到这里',
    choose: 'folder',
    mayCreateFolders: true,
    defaultPath: app.paths.downloads || machine().tmpDir,
  })
  return folder
}
