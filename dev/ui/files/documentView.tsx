// One file in the place of the list.
import { useEffect, useState } from 'preact/hooks';
import { WORKSPACE_FILE_MAX_BYTES } from '../../../src/services/dsh/workspaceResourceRef.ts';
import { whenOf } from '../dates.ts';
import { Action } from '../frame/action.tsx';
import { commandName, isCommand } from '../keys.ts';
import { attempt, notifyFailure } from '../notices.ts';
import { closeDocument, editor, type OpenDocument } from './openDocument.ts';
import type { OpenText } from './openText.ts';

interface DocumentProps {
  readonly document: OpenDocument;
}

/**
 * Reading the content signal here draws the view anew when another content takes its place. The
 * key on the editor is that content object, so new content gets a new textarea instead of keeping
 * the words of the old one.
 */
export function DocumentView({ document }: DocumentProps) {
  const { file, content } = document;
  const { value } = content;
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') void attempt(closeDocument);
    if (!isCommand(event, 's')) return;
    // Keeps the browser from saving the page itself. It stands after the key check, so that other
    // keys still do their usual work.
    event.preventDefault();
    void attempt(document.saveAndTell);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: The keys belong to whatever has the focus in here.
    <div class="document" onKeyDown={onKeyDown}>
      <header>
        <Action title="Esc" run={closeDocument}>
          返回
        </Action>
        <h2>{file.name}</h2>
        {value.kind === 'text' && value.text.canChange && (
          <Action title={commandName('s')} run={document.saveAndTell}>
            保存
          </Action>
        )}
      </header>
      <div class="stage">
        {value.kind === 'text' && (
          <Editor key={value} name={file.name} text={value.text} save={document.save} />
        )}
        {value.kind === 'image' && <Picture name={file.name} image={value.image} />}
        {value.kind === 'other' && (
          <>
            <p class="hint">这种文件在这里看不了。</p>
            <Action run={document.openInSystem}>用默认程序打开</Action>
          </>
        )}
      </div>
      <Versions document={document} />
      <footer>
        <Action run={() => document.attach()}>附到对话</Action>
        {value.kind === 'text' && file.size > WORKSPACE_FILE_MAX_BYTES && (
          <Action run={document.attachBeginning}>只附开头</Action>
        )}
        <Action run={document.saveCopy}>导出副本</Action>
        <Action run={document.remove}>删除</Action>
      </footer>
    </div>
  );
}

interface EditorProps {
  readonly name: string;
  readonly text: OpenText;
  /**
   * Runs each time the focus leaves the text. A rejection ends up as a notice, so the caller needs
   * no handling of its own.
   */
  save(): Promise<void>;
}

/** Whoever turns to something else finds the text saved. */
function Editor({ name, text, save }: EditorProps) {
  return (
    <textarea
      ref={editor}
      aria-label={name}
      // Nothing is drawn while somebody writes: the text may be long.
      defaultValue={text.current}
      readOnly={!text.canChange}
      spellcheck={false}
      onInput={({ currentTarget }) => {
        // Every input puts the whole text into the shared object. No signal is set here, so typing
        // causes no drawing, and defaultValue counts only when the textarea is created.
        text.current = currentTarget.value;
      }}
      onBlur={() => void save().catch(notifyFailure)}
    />
  );
}

function Picture({ name, image }: { readonly name: string; readonly image: Blob }) {
  const [address, setAddress] = useState('');
  // An object address keeps its blob in memory until it is revoked. The cleanup does that for the
  // old image when another comes, and for the last one when the view goes.
  useEffect(() => {
    const created = URL.createObjectURL(image);
    setAddress(created);
    return () => URL.revokeObjectURL(created);
  }, [image]);
  // The address is empty on the first draw, since the effect runs after it. An img without a
  // source would show as broken for that moment.
  return address ? <img src={address} alt={name} /> : null;
}

/**
 * The versions are asked for when the details are toggled, which means on closing as well as on
 * opening. An empty list reads 还没有, also while the first answer is still awaited.
 */
function Versions({ document }: DocumentProps) {
  const versions = document.versions.value;
  return (
    <details onToggle={() => void attempt(document.readVersions)}>
      <summary>早先的版本</summary>
      <ol>
        {versions.length === 0 && <li>还没有</li>}
        {versions.map((version) => (
          <li key={version.id}>
            {whenOf(version.created_at)}
            <Action run={() => document.restore(version)}>恢复</Action>
          </li>
        ))}
      </ol>
    </details>
  );
}
