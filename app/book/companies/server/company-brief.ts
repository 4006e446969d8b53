import { z } from 'zod';
import { assistant } from '#ai/models/server/door.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { companyBrief, type BriefAbout } from '../shared/brief.ts';

function request({ name, url, industry }: BriefAbout): string {
  const known = [`Name: ${name}`, url && `Website: ${url}`, industry && `Industry: ${industry}`].filter(Boolean).join('\n');
  return `Describe this company in two or three plain sentences, at most 60 words: what it does, for whom, and where. Say only what you know; no praise, no headings.\n\n${known}`;
}

export const answerCompanyBrief: Answered = answer(
  companyBrief,
  { name: z.string().trim().min(1), url: z.string(), industry: z.string() },
  async (about, { use }) => {
    const written = await use(assistant).answer({ task: 'summarize', text: request(about), history: [], context: '' });
    return written.ok ? { ok: true, text: written.text.trim() } : { ok: false, error: written.error };
  },
);
