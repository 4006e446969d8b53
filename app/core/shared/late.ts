import { route, type Route } from './route.ts';

/** A page sends it with what may take long; an answer that bears it holds only the ticket for the answer itself. */
export const lateHeader = 'x-zv-late';
export const lateAnswer: Route<{ ticket: string }, unknown> = route('GET', '/api/late/:ticket');

declare module './events.ts' {
  interface ServerEvents {
    /** An answer that somebody holds a ticket for is there. */
    late_answer: { ticket: string };
  }
}
