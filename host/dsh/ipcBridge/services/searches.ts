// Creates the services behind the tools that search in the cloud: for statutes, judgments, web pages, and the user's
// knowledge bases and skills.
import { createCaseSearchService } from '../../caseSearch/service.ts';
import { createKbSearchService } from '../../kbSearch/service.ts';
import { createLegalRetrievalService } from '../../legalRetrieval/service.ts';
import { createSkillToolService } from '../../skillTools/service.ts';
import type { RetrievalCitationsNotice } from '../../tools/retrievedCitations.ts';
import {
  getSharedLegalRetrievalService,
  getSharedSpawnAgentToolService,
  registerSharedCaseSearchService,
  registerSharedKbSearchService,
  registerSharedLegalRetrievalService,
  registerSharedSkillToolService,
  registerSharedWebSearchService,
} from '../../tools/toolServices.ts';
import { createWebSearchService } from '../../webSearch/service.ts';
import { turnContextOf } from '../bridge.ts';
import { findFreeSourcesId } from '../turns/shownCitations.ts';
import { noteGateCitationsWithSpawnBridge } from '../turns/toolCitations.ts';
import type { MakeToolService, ToolAssembly } from './toolAssembly.ts';

/**
 * The service becomes reachable for other code by being registered in `toolServices.ts`; nothing
 * is returned. An error thrown here reaches `tryMakeService`, which logs it and goes on with the
 * next service.
 */
export const makeCaseSearchService: MakeToolService = (assembly) =>
  void registerSharedCaseSearchService(
    createCaseSearchService({
      ...commonDepsOf(assembly),
      datacenterBaseUrl: assembly.backend.datacenterBaseUrl,
    }),
  );

export const makeLegalRetrievalService: MakeToolService = (assembly) =>
  void registerSharedLegalRetrievalService(
    createLegalRetrievalService({
      ...commonDepsOf(assembly),
      toolFaceEnabled: assembly.bridge.deps.legalRetrievalToolFaceEnabled,
      onCitations: createCitationsHandler(assembly),
    }),
  );

export const makeWebSearchService: MakeToolService = (assembly) =>
  void registerSharedWebSearchService(
    createWebSearchService({
      ...commonDepsOf(assembly),
      // Looked up at each call, because the mode belongs to a turn and the service outlives turns.
      // Null if the session has no turn context.
      answerModeFor: (sessionId) => turnContextOf(assembly.bridge, sessionId)?.answerMode ?? null,
      // The other service is looked up only when the count is needed, so it doesn't matter which
      // of the two is created first. If it couldn't be created, the count is 0.
      legalRetrievalAttemptsFor: (sessionId) =>
        getSharedLegalRetrievalService()?.turnCallCount(sessionId) ?? 0,
      onCitations: createCitationsHandler(assembly),
    }),
  );

export const makeKbSearchService: MakeToolService = (assembly) =>
  void registerSharedKbSearchService(
    createKbSearchService({
      ...commonDepsOf(assembly),
      onCitations({ sessionId, callId, citations }) {
        // The numbers go back to the service as the handler's result. They are undefined if no
        // sub-agent service is registered, but the sources are shown all the same.
        const numbers = getSharedSpawnAgentToolService()?.notePanelCitations(sessionId, citations);
        assembly.showCitations(sessionId, findFreeSourcesId(assembly.bridge, sessionId, callId), citations);
        return numbers;
      },
    }),
  );

export const makeSkillToolService: MakeToolService = (assembly) =>
  void registerSharedSkillToolService(createSkillToolService(commonDepsOf(assembly)));

/**
 * `token` is passed on as a function and not called here, so a later sign-in or sign-out takes
 * effect without creating the services again.
 */
function commonDepsOf({ broker, channel, backend, bridge: { logger, clock } }: ToolAssembly) {
  return {
    broker,
    channel,
    backendBaseUrl: backend.baseUrl,
    voktTokenProvider: backend.token,
    logger,
    clock,
  };
}

/**
 * The handler must hand on the result of `noteGateCitationsWithSpawnBridge`, as the service
 * receives it.
 */
function createCitationsHandler({ bridge }: ToolAssembly) {
  return ({ sessionId, callId, citations }: RetrievalCitationsNotice) =>
    noteGateCitationsWithSpawnBridge(bridge, sessionId, callId, citations);
}
