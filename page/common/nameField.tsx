import { attempt } from './notices.ts';

interface NameFieldProps {
  readonly name: string;
  rename(name: string): Promise<unknown>;
}

/** A field in a menu to rename something. Enter saves the new name, and leaving the field restores the old one. */
export function NameField({ name, rename }: NameFieldProps) {
  const submit = (event: Event) => {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    const typed = (form.elements.namedItem('name') as HTMLInputElement).value.trim();
    form.closest<HTMLElement>('[popover]')?.hidePopover();
    if (typed !== '' && typed !== name) void attempt(() => rename(typed));
  };
  return (
    <form key={name} onSubmit={submit}>
      <label>
        名称
        <input
          name="name"
          defaultValue={name}
          title="按 Enter 改名"
          autocomplete="off"
          required
          onBlur={({ currentTarget }) => {
            currentTarget.value = name;
          }}
        />
      </label>
    </form>
  );
}
