// The tools that look something up in the cloud: statutes, judgments, web pages, the user's knowledge bases and skills.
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
import { freeSourcesId } from '../turns/shownCitations.ts';
import { noteGateCitationsWithSpawnBridge } from '../turns/toolCitations.ts';
import type { MakeToolService, ToolAssembly } from './toolAssembly.ts';

export const makeCaseSearchService: MakeToolService = (assembly) =>
  void registerSharedCaseSearchService(
    createCaseSearchService({
      ...commonDeps(assembly),
      datacenterBaseUrl: assembly.backend.datacenterBaseUrl,
    }),
  );

export const makeLegalRetrievalService: MakeToolService = (assembly) =>
  void registerSharedLegalRetrievalService(
    createLegalRetrievalService({
      ...commonDeps(assembly),
      toolFaceEnabled: assembly.bridge.deps.legalRetrievalToolFaceEnabled,
      onCitations: citationsToGate(assembly),
    }),
  );

export const makeWebSearchService: MakeToolService = (assembly) =>
  void registerSharedWebSearchService(
    createWebSearchService({
      ...commonDeps(assembly),
      answerModeFor: (sessionId) => turnContextOf(assembly.bridge, sessionId)?.answerMode ?? null,
      legalRetrievalAttemptsFor: (sessionId) =>
        getSharedLegalRetrievalService()?.turnCallCount(sessionId) ?? 0,
      onCitations: citationsToGate(assembly),
    }),
  );

export const makeKbSearchService: MakeToolService = (assembly) =>
  void registerSharedKbSearchService(
    createKbSearchService({
      ...commonDeps(assembly),
      onCitations({ sessionId, callId, citations }) {
        const numbers = getSharedSpawnAgentToolService()?.notePanelCitations(sessionId, citations);
        assembly.showCitations(sessionId, freeSourcesId(assembly.bridge, sessionId, callId), citations);
        return numbers;
      },
    }),
  );

export const makeSkillToolService: MakeToolService = (assembly) =>
  void registerSharedSkillToolService(createSkillToolService(commonDeps(assembly)));

function commonDeps({ broker, channel, backend, bridge: { logger, clock } }: ToolAssembly) {
  return {
    broker,
    channel,
    backendBaseUrl: backend.baseUrl,
    voktTokenProvider: backend.token,
    logger,
    clock,
  };
}

function citationsToGate({ bridge }: ToolAssembly) {
  return ({ sessionId, callId, citations }: RetrievalCitationsNotice) =>
    noteGateCitationsWithSpawnBridge(bridge, sessionId, callId, citations);
}
