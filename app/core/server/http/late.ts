import { randomUUID } from 'node:crypto';
import { lateHeader } from '#core/shared/late.ts';
import { refuse, Reply } from '../reply.ts';

/** Most answers are there sooner. */
const patienceMs = 2000;
/** A window may have been closed meanwhile. */
const keptMs = 60_000;

/**
 * Browsers keep at most six connections to one server, for all windows together: while an AI wrote five drafts, every page
 * stood still. So whatever takes long gives its connection back for a ticket, by which the page fetches the answer later.
 */
export interface LateAnswers {
  /** What `work` gives, or a ticket for it. It must not fail. */
  orTicket(work: Promise<unknown>): Promise<unknown>;
  /** The answer, once; the ticket again while it is not there. */
  take(ticket: string): unknown;
}

/** `ready` is called when an answer is there for whom a ticket was given. */
export function makeLateAnswers(ready: (ticket: string) => void): LateAnswers {
  const answers = new Map<string, { said?: unknown; isThere: boolean }>();
  const ticketFor = (ticket: string): Reply => new Reply(202, { 'content-type': 'application/json', [lateHeader]: ticket }, '{}');

  function keep(work: Promise<unknown>): Reply {
    const ticket = randomUUID();
    answers.set(ticket, { isThere: false });
    void work.then((said) => {
      answers.set(ticket, { said, isThere: true });
      setTimeout(() => answers.delete(ticket), keptMs).unref();
      ready(ticket);
    });
    return ticketFor(ticket);
  }
  return {
    orTicket(work) {
      return new Promise((done) => {
        const timer = setTimeout(() => done(keep(work)), patienceMs).unref();
        void work.then((said) => {
          clearTimeout(timer);
          done(said);
        });
      });
    },
    take(ticket) {
      const answer = answers.get(ticket);
      if (!answer) return refuse(404, 'This answer is not here any more. Try again.');
      if (!answer.isThere) return ticketFor(ticket);
      answers.delete(ticket);
      return answer.said;
    },
  };
}
