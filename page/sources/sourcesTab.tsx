// The tab that lists the sources of an answer.
import { useEffect, useMemo, useRef } from 'preact/hooks';
import type { CitationDto } from '#shared/protocol/projectedEvents.ts';
import { desk } from '../activeWorkspace.ts';
import type { ShownTurn } from '../conversation/question.ts';
import { sourcesOf, wantedSource } from './source.ts';

export function SourcesTab() {
  const list = useRef<HTMLOListElement>(null);
  const { conversation } = desk.value;
  const { turns } = conversation;
  const wanted = wantedSource.value;
  // Counted again only when `wanted` changes. If there are 4 turns at the click, `slice(4)` below
  // looks at the fifth turn and later ones, so answers that were already there don't replace the
  // wanted source.
  const turnCountAtOpening = useMemo(() => turns.length, [wanted]);
  const answers = turns.filter(hasSources);
  const shownTurn = answers.find(({ turnId }) => turnId === wanted?.turnId) ?? answers.at(-1);
  // Show the source that the user has opened, until a question that was asked later has sources, too.
  const hasNewerSources = turns.slice(turnCountAtOpening).some(hasSources);
  // Clearing makes `shownTurn` fall back to the newest answer with sources. It also changes
  // `wanted`, so the turns are counted again and `hasNewerSources` becomes false.
  useEffect(() => {
    if (hasNewerSources) clearWantedSource();
  }, [hasNewerSources]);
  // The function is returned as the cleanup, not called here. It runs when the conversation
  // changes or the tab is unmounted, so a source that was chosen just before the tab appeared is
  // kept.
  useEffect(() => clearWantedSource, [conversation]);
  // `showSource` creates a new object for each click, so a second click on the same number scrolls
  // to its source again.
  useEffect(() => {
    const source = list.current?.querySelector<HTMLElement>('[aria-current]');
    source?.scrollIntoView({ block: 'start' });
    source?.focus({ preventScroll: true });
  }, [wanted]);
  return (
    <aside class="sources" aria-label="来源">
      {shownTurn ? (
        <>
          <h2>{shownTurn.text}</h2>
          <ol ref={list}>
            {sourcesOf(shownTurn).map((source, index) => (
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

const hasSources = (turn: ShownTurn) => sourcesOf(turn).length > 0;

function clearWantedSource(): void {
  wantedSource.value = null;
}

function Source({ source }: { readonly source: CitationDto }) {
  const { document_title, chunk_text, category, effective_status, publish_date, source_url } = source;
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
