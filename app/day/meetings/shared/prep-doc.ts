import type { AccountPartner } from '#book/companies/shared/account-partners.ts';
import type { RecallHit } from '#book/memory/shared/prompts.ts';

/** What is on file for a meeting. */
export interface PrepFacts {
  meetingId: string;
  meeting: {
    subject: string;
    startsAt: string;
    endsAt: string;
    location: string;
    url: string;
    /** `partner` is the name of the partner whose person it is. */
    theirs: { name: string; email: string; partner: string }[];
  };
  /** The record that the document is filed on. */
  owner: { type: string; id: string; name: string } | null;
  company: { id: string; name: string; industry: string; hq: string; size: string } | null;
  deals: { name: string; stage: string; amount: number; closeDate: string }[];
  people: PersonOnFile[];
  partners: Pick<AccountPartner, 'name' | 'people'>[];
  history: Record<'thisAccount' | 'similar', Pick<RecallHit, 'title' | 'text' | 'date' | 'kind'>[]>;
  /** How the account answers, in a sentence. */
  relationship: string;
}
export interface PersonOnFile {
  contactId: string;
  name: string;
  title: string;
  email: string;
  inMeeting: boolean;
}

export interface PrepBody {
  goal: string;
  summary: string;
  outcome: string;
  company: Record<'overview' | 'context' | 'news', string[]>;
  deal: { status: string; bullets: string[] };
  /** `angle` is why somebody matters for this meeting. */
  people: { name: string; role: string; angle: string }[];
  valueProps: { title: string; why: string }[];
  questions: string[];
  objections: { objection: string; answer: string }[];
  nextSteps: string[];
  /** `source` is the number of a recalled passage, 0 for none. */
  history: { point: string; source: number }[];
}

export interface PrepDoc {
  facts: PrepFacts;
  body: PrepBody;
  /** `sections` when the body was read from what the prompts gave, without an AI of its own. */
  via: 'ai' | 'sections';
  aiError: string;
  at: string;
  /** The document that holds the page; empty when none was saved. */
  docId: string;
  saveError?: string;
}

/** The document as it is shown: a whole page, its inside for a mail, and plain text. */
export interface PrepView extends Pick<PrepDoc, 'at' | 'via' | 'aiError' | 'docId'> {
  saveError: string;
  title: string;
  subject: string;
  company: string;
  companyId: string;
  owner: PrepFacts['owner'];
  html: string;
  body: string;
  text: string;
}
