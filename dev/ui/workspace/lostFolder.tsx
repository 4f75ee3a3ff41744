import { useEffect, useState } from 'preact/hooks';
import { desk, openWorkspace } from '../desk.ts';
import { Action } from '../frame/action.tsx';
import { activateWorkspace, detailsOf, makeFolderAnew, type Workspace } from './workspaces.ts';

/** Where the folder of the workspace was that there always is, for the user to bring it back or begin a new one. */
export function LostFolder() {
  const lost = desk.value.workspaces.all.find(({ status }) => status === 'degraded');
  const [folder, setFolder] = useState('');
  useEffect(() => {
    if (lost)
      detailsOf(lost.id).then(
        ({ rootPath }) => setFolder(rootPath),
        () => {},
      );
  }, [lost?.id]);
  if (!lost) return null;
  return (
    <>
      <p class="hint">
        “{lost.name}”原来在 {folder}
      </p>
      <Action run={() => beginAnew(lost)}>在那里新建空文件夹</Action>
    </>
  );
}

async function beginAnew({ id }: Workspace): Promise<void> {
  await makeFolderAnew(id);
  await activateWorkspace(id);
  await openWorkspace();
}
