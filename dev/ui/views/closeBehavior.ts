// What closing the window does. Only some systems leave a choice; elsewhere the row stays out of sight.
import { h } from '../dom.ts';
import { desktop } from '../host.ts';

type Answer = { supported: false } | { supported: true; closeBehavior: string };

export function closeBehaviorRow(): HTMLElement[] {
  const choice = h(
    'select',
    { id: 'close-behavior', onchange: () => void desktop.closeBehavior.set(choice.value) },
    h('option', { value: 'tray' }, '留在系统托盘'),
    h('option', { value: 'quit' }, '退出程序'),
  );
  const label = h('label', { htmlFor: choice.id }, '关闭窗口时');
  const row = [h('dt', { hidden: true }, label), h('dd', { hidden: true }, choice)];
  desktop.closeBehavior.get().then(
    (given) => {
      const answer = given as Answer;
      if (!answer.supported) return;
      choice.value = answer.closeBehavior;
      for (const cell of row) cell.hidden = false;
    },
    () => {},
  );
  return row;
}
