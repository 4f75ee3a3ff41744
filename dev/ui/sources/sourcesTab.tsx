// What an answer stands on, to be read beside it.
import { useEffect, useRef } from 'preact/hooks';
import type { CitationDto } from '../../../src/services/dsh/protocol/projectedEvents.ts';
import { desk } from '../desk.ts';
import { sourcesOf, wantedSource } from './source.ts';

export function SourcesTab() {
  const list = useRef<HTMLOListElement>(null);
  const answers = desk.value.conversation.turns.filter((turn) => sourcesOf(turn).length > 0);
  const newest = answers.at(-1);
  const wanted = wantedSource.value;
  // A wanted turn that isn't among the answers with sources gives way to the newest. With no such
  // answers at all, this is undefined and the hint is shown.
  const shown = answers.find(({ turnId }) => turnId === wanted?.turnId) ?? newest;
  // Whoever has looked back at an older answer gets to the next one as it comes.
  useEffect(
    () => () => {
      // Runs as cleanup: when the newest answer with sources becomes another one, and when the tab
      // goes away. The first render leaves a wish made just before it alone.
      wantedSource.value = null;
    },
    [newest?.turnId],
  );
  // Runs after the list is rendered, so the mark is already on the wanted item. showSource makes a
  // new object each time, so asking for the same source again scrolls to it again.
  useEffect(() => {
    const source = list.current?.querySelector<HTMLElement>('[aria-current]');
    source?.scrollIntoView({ block: 'start' });
    // The item is already in place, and focusing could otherwise move it.
    source?.focus({ preventScroll: true });
  }, [wanted]);
  return (
    <aside class="sources" aria-label="来源">
      {shown ? (
        <>
          <h2>{shown.text}</h2>
          <ol ref={list}>
            {sourcesOf(shown).map((source, index) => (
              <li
                key={index}
                id={`source-${index + 1}`}
                tabIndex={-1}
                aria-current={wanted?.number === index + 1 ? 'true' : undefined}
              >
                <Source source={source} />
              </li>
            ))}
          </ol>
        </>
      ) : (
        <p class="hint">回答所依据的法条和资料会列在这里。</p>
      )}
    </aside>
  );
}

function Source({ source }: { readonly source: CitationDto }) {
  const { document_title, chunk_text, category, effective_status, publish_date, source_url } = source;
  // Empty fields leave no stray dot: a category and a date without a status give two parts with
  // one dot between them.
  const facts = [category, effective_status, publish_date].filter(Boolean).join(' · ');
  return (
    <>
      <h3>{document_title}</h3>
      {facts && <p class="hint">{facts}</p>}
      {chunk_text && <p class="passage">{chunk_text}</p>}
      {source_url && /^https?:\/\//.test(source_url) && (
        <a href={source_url} target="_blank" rel="noreferrer">
          打开原文
        </a>
      )}
    </>
  );
}
