import { aiRuns } from './ai-runs.ts';
import { contacts } from './contacts.ts';
import { deals } from './deals.ts';
import { details } from './details.ts';
import { documents } from './documents.ts';
import { emails } from './emails.ts';
import { links } from './links.ts';
import { notes } from './notes.ts';
import type { DeepDiveSection } from './section.ts';
import { standing } from './standing.ts';
import { tasks } from './tasks.ts';
import { team } from './team.ts';
import { zone, zoneActivity } from './zones.ts';

const brief: DeepDiveSection = { key: 'brief', label: 'Account brief', companiesOnly: true, cards: ['account_brief'], isCard: true };

/** The Deep Dive's own sections. A new one is a file beside the others, and its name here. */
export const native: readonly DeepDiveSection[] = [
  standing,
  aiRuns,
  brief,
  contacts,
  details,
  documents,
  emails,
  links,
  notes,
  deals,
  tasks,
  team,
  zone,
  zoneActivity,
];
