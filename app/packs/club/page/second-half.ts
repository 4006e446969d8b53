import { expose } from '#core/page/handlers.ts';
import { addHeadings, addVagueHeadings } from '#book/imports/shared/column-names.ts';
import { clubHeadings, vagueRosterHeadings } from '../shared/headings.ts';
import './club.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

for (const [type, headings] of Object.entries(clubHeadings)) addHeadings(type, headings);
addVagueHeadings('club_member', vagueRosterHeadings);
