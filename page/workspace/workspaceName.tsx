import { refreshWorkspaces } from '../activeWorkspace.ts';
import { NameField } from '../common/nameField.tsx';
import { renameWorkspace, type Workspace } from './workspaces.ts';

/** Lets the user rename the workspace. The folder keeps its name. */
export function WorkspaceName({ subject: { id, name } }: { readonly subject: Workspace }) {
  const rename = (typed: string) => renameWorkspace(id, typed).then(refreshWorkspaces);
  return <NameField name={name} rename={rename} />;
}
