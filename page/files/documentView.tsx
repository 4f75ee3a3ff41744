// Shows the open file in place of the lists of files.
import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useState } from 'preact/hooks';
import { WORKSPACE_FILE_MAX_BYTES } from '#shared/workspaceResourceRef.ts';
import { Action } from '../common/action.tsx';
import { formatTime } from '../common/dates.ts';
import { UTF8_ADVICE } from '../common/errorTexts.ts';
import { lazyComponent } from '../common/lazyComponent.tsx';
import { Menu, type MenuItem } from '../common/menu.tsx';
import { NameField } from '../common/nameField.tsx';
import { attempt } from '../common/notices.ts';
import { PreviewFailure } from '../preview/previewFailure.tsx';
import { isCommand, shortcutLabel } from '../shortcuts.ts';
import { splitName } from './caseFiles.ts';
import {
  attach,
  openInSystem,
  remove,
  removeVersion,
  rename,
  restore,
  save,
  saveCopy,
  showInFolder,
} from './documentActions.ts';
import { closeDocument, contentBox, type OpenDocument } from './openDocument.ts';
import type { OpenText } from './openText.ts';

/**
 * Draws the open document according to the kind of its content: an editor for text, otherwise a
 * picture, a PDF or Word preview, or a notice that nothing can be shown. The buttons and keys pass
 * the `OpenDocument` to the functions in `documentActions.ts`, which do the work. Typed text goes
 * from the text field into `OpenText` and is stored soon after, and it is saved when the field
 * loses the focus. The editor and the box for other kinds share `contentBox`, so code elsewhere
 * can focus whichever is present.
 */
interface DocumentProps {
  readonly document: OpenDocument;
}

/**
 * The modules of the previews are imported on demand. These components are created once, outside
 * of any render: a new component for each render would make Preact discard the preview and build
 * it again.
 */
const PdfPreview = lazyComponent(async () => (await import('../preview/pdf/pdfPreview.tsx')).PdfPreview);
const WordPreview = lazyComponent(async () => (await import('../preview/word/wordPreview.tsx')).WordPreview);

const documentMenu: readonly MenuItem<OpenDocument>[] = [
  {
    // The field gets only the stem, and `rename` adds the extension again. For `lease.docx` it
    // shows `lease`; entering `contract` renames the file to `contract.docx`.
    component: ({ subject }) => (
      <NameField name={splitName(subject.file().name)[0]} rename={(stem) => rename(subject, stem)} />
    ),
  },
  { label: '用默认程序打开', run: openInSystem },
  { label: '在文件夹中显示', run: showInFolder },
];

/**
 * Text files above `WORKSPACE_FILE_MAX_BYTES` get a second button, which attaches them with that
 * size as the truncation limit. Files that were dropped into a conversation can only be attached,
 * so they have no buttons for exporting and deleting, and no menu.
 */
export function DocumentView({ document }: DocumentProps) {
  const { content } = document;
  const { value } = content;
  const file = document.file();
  const copyNotice = document.copyNotice();
  const handleKeyDown = (event: KeyboardEvent) => {
    // Escape closes the document only if it isn't needed to cancel a word in the input method, or to close a menu.
    const isTaken = event.isComposing || (event.currentTarget as Element).querySelector(':popover-open');
    if (event.key === 'Escape' && !isTaken) void attempt(closeDocument);
    if (!isCommand(event, 's')) return;
    // Keeps the browser from opening its own dialog for saving the page. The shortcut is also
    // taken when the file can't be changed; `save` then shows no confirmation.
    event.preventDefault();
    void attempt(() => save(document));
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: The keys belong to whatever has the focus in here.
    <div class="document" onKeyDown={handleKeyDown}>
      <header>
        <Action title="Esc" run={closeDocument}>
          返回
        </Action>
        <h2 title={file.relative_path}>{file.name}</h2>
        {value.kind === 'text' && value.text.canChange && (
          <Action title={shortcutLabel('s')} run={() => save(document)}>
            保存
          </Action>
        )}
      </header>
      {value.kind === 'text' && value.text.isInOldEncoding && (
        <p class="hint">不是 UTF-8 编码，在这里改不了。{UTF8_ADVICE}</p>
      )}
      {copyNotice && <p class="hint">{copyNotice}</p>}
      {value.kind === 'text' ? (
        <div class="stage">
          <Editor key={value.text} name={file.name} text={value.text} document={document} />
        </div>
      ) : (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: It is scrolled with the keys.
        <div class="stage" tabIndex={0} ref={contentBox as RefObject<HTMLDivElement>}>
          {value.kind === 'image' && <Picture name={file.name} image={value.image} />}
          {value.kind === 'pdf' && <PdfPreview document={document} content={value} />}
          {value.kind === 'docx' && <WordPreview document={document} content={value} />}
          {value.kind === 'other' && <PreviewFailure reason="这种文件在这里看不了。" document={document} />}
        </div>
      )}
      <Versions document={document} />
      <footer>
        <Action run={() => attach(document)}>附到对话</Action>
        {value.kind === 'text' && file.size > WORKSPACE_FILE_MAX_BYTES && (
          <Action run={() => attach(document, WORKSPACE_FILE_MAX_BYTES)}>只附开头</Action>
        )}
        {file.area !== 'session_attachment' && (
          <>
            <Action run={() => saveCopy(document)}>导出副本</Action>
            <Action run={() => remove(document)}>删除</Action>
            <Menu items={documentMenu} subject={document} />
          </>
        )}
      </footer>
    </div>
  );
}

/**
 * `DocumentView` uses the `text` object as the key of the editor. When the content is replaced by
 * a new `OpenText`, a new text field is created and filled. Without that key, the field would keep
 * the old text, because it is filled only once.
 */
interface EditorProps extends DocumentProps {
  readonly name: string;
  readonly text: OpenText;
}

/** The text field for a text file. The text is saved when the field loses the focus. */
function Editor({ name, text, document }: EditorProps) {
  // The text is set only once and not bound to the state: drawing a long text after each key would be slow.
  useLayoutEffect(() => {
    // Layout effects run after the refs are set and before the browser paints, so the text field
    // already exists here and never appears empty first.
    const editor = contentBox.current as HTMLTextAreaElement;
    editor.value = text.current;
    // Setting the value can leave the cursor at the end of the text. The user should start at the
    // top.
    editor.setSelectionRange(0, 0);
  }, []);
  return (
    <textarea
      ref={contentBox as RefObject<HTMLTextAreaElement>}
      aria-label={name}
      readOnly={!text.canChange}
      spellcheck={false}
      onInput={({ currentTarget }) => {
        // Update the text before asking for it to be stored. The field isn't bound to any state,
        // so this assignment is the only way that typed text gets from the field into `OpenText`.
        text.current = currentTarget.value;
        document.storeUnsavedSoon();
      }}
      onBlur={() => void document.saveOrNotify()}
    />
  );
}

function Picture({ name, image }: { readonly name: string; readonly image: Blob }) {
  const [address, setAddress] = useState('');
  // Each image gets its own object URL, which is released when the image changes or the picture
  // disappears. Otherwise the browser would keep the data of each opened picture in memory. The
  // cleanup uses `created` and not `address`, which may belong to another render.
  useEffect(() => {
    const created = URL.createObjectURL(image);
    setAddress(created);
    return () => URL.revokeObjectURL(created);
  }, [image]);
  // On the first render the effect hasn't run yet and there is no URL, so nothing is drawn.
  return address ? <img src={address} alt={name} /> : null;
}

function Versions({ document }: DocumentProps) {
  // Shows only versions of this file, even if the signal holds those of others.
  const versions = document.versions.value.filter(({ file_id }) => file_id === document.file().id);
  // The event is fired on opening and on closing, so the versions are read both times, and not
  // before the user first opens the section.
  return (
    <details onToggle={() => void attempt(document.readVersions)}>
      <summary>早先的版本</summary>
      <ol>
        {versions.length === 0 && <li>还没有</li>}
        {versions.map((version) => (
          <li key={version.id}>
            {formatTime(version.created_at)} 被替换
            <Action run={() => restore(document, version)}>恢复</Action>
            <Action run={() => removeVersion(document, version)}>清除</Action>
          </li>
        ))}
      </ol>
    </details>
  );
}
