import { z } from 'zod';
import { assistant, recordContext } from '#ai/models/server/door.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { _ZV_LI_BRANCH_LBL, linkedInDraft, type Draft } from '../shared/linkedin-message.ts';

function request({ tone, current, branch }: Draft): string {
  const kind = Object.hasOwn(_ZV_LI_BRANCH_LBL, branch) ? _ZV_LI_BRANCH_LBL[branch]!.toLowerCase() : 'message';
  return `Rewrite this LinkedIn ${kind} so that it reads ${tone.toLowerCase()}. Keep what it says, add nothing that is not on file, and stay under 300 characters. Answer with the message alone.\n\n${current}`;
}

/** Some models put the whole message in quotes; a quote at one end alone belongs to its words. */
export const messageIn = (said: string): string => said.trim().replace(/^["“]([^]*)["”]$/, '$1');

const text = z.string();

export const answerLinkedInDraft: Answered = answer(
  linkedInDraft,
  { entityType: text, entityId: text, tone: text, current: text, branch: text },
  async (draft, { use }) => {
    if (!draft.current.trim()) return { ok: false, error: 'Write a first draft; it is rewritten from there.' };
    const context = draft.entityId ? await use(recordContext)(draft.entityType, draft.entityId, 'toOthers') : '';
    const said = await use(assistant).answer({ task: 'draft', toOthers: true, text: request(draft), history: [], context, maxTokens: 400 });
    return said.ok ? { ok: true, text: messageIn(said.text) } : { ok: false, error: said.error };
  },
);
