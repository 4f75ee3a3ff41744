// What runs here, and what can be set about the application itself.
import { h } from '../dom.ts';
import { overview } from './overview.ts';

export async function openSettings(): Promise<void> {
  const dialog = h('dialog', { ariaLabel: '设置', onclose: () => dialog.remove() }, ...overview());
  // A click on the dialog itself has met none of its content.
  dialog.onclick = ({ target }) => {
    if (target === dialog) dialog.close();
  };
  document.body.append(dialog);
  dialog.showModal();
}
