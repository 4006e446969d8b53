/** The stops of a showing day on its record's page; they come when a day is first opened. */
import { expose } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import { unreadFor } from '#core/page/unread-card.ts';
import type { TeamPerson } from '#packs/events/shared/routes.ts';
import type { Question, ShowingDay } from '../../shared/showing-day.ts';
import { dayHtml } from './draw.ts';
import { feedbackHtml, type SdFeedback } from './feedback.ts';
import { holdDay, holdKept, holdPeople } from './hand.ts';
import * as handlers from './handlers.ts';
import { holdBank, questionsHtml } from './questions.ts';
import './record-cards.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export { _sdStopFromRecord } from './places.ts';
export { _sdZoneLine, readKept, readPeople } from './people.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    sdPeople?: TeamPerson[] | undefined;
    /** Where the day's page is changed, if not here. */
    sdKept?: string;
    /** The user's questions, or why they could not be read. */
    vqBank?: Question[] | string;
    /** What was said, or why it could not be read. */
    sdFb?: SdFeedback | string;
  }
}
/** The questions, beside the stops or by themselves. */
export function drawQuestions({ id, record, vqBank }: CardContext): Html {
  holdDay(record as unknown as ShowingDay);
  if (typeof vqBank === 'string' || !vqBank) return unreadFor(vqBank || 'The questions could not be read.', 'zevir_questions');
  holdBank(vqBank);
  return html`<div id="vqList">${questionsHtml(id)}</div>`;
}

export function drawFeedback(id: string, read: SdFeedback | string): Html {
  return typeof read === 'string' ? unreadFor(read, 'sd_feedback') : feedbackHtml(id, read);
}

export function drawDay({ record, sdPeople, sdKept = '' }: CardContext): Html {
  const day = record as unknown as ShowingDay;
  holdDay(day);
  holdPeople(sdPeople ?? []);
  holdKept(sdKept);
  return dayHtml(day, sdPeople);
}
