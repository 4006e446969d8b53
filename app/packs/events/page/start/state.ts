import type { ViewState } from '#day/start/shared/view.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import type { ListName } from '#book/lists/shared/list-routes.ts';
import type { Linkable } from '#book/search/shared/linkable-search.ts';
import { seatsIn } from '../../shared/event.ts';
import type { EventSetup, NewEvent, TeamMember } from '../../shared/new-event.ts';
import { type FormField, questionKey } from '../../shared/page-design.ts';

const mostQuestions = 6;

type Same = 'name' | 'kind' | 'date' | 'start' | 'end' | 'location' | 'address' | 'joinUrl' | 'description' | 'banner';
/** What the steps ask for, as the user writes it. */
export interface Options extends Pick<NewEvent, Same | 'fromName' | 'replyTo' | 'inviteNow' | 'kickoff' | 'summary'> {
  bannerName: string;
  team: TeamMember[];
  ask: { company: boolean; title: boolean; phone: boolean };
  /** More questions, one a line. */
  custom: string;
  capacity: string;
  invite: Pick<TeamMember, 'id' | 'name' | 'email' | 'sub'>[];
}
export type Box = 'team' | 'inv';
export interface EvView extends ViewState {
  view: 'ev';
  /** When and where, the team and the page, the invitations, what happens, the result. */
  step: number;
  type: string;
  setup?: EventSetup | undefined;
  q: { [Which in Box]: string };
  hits: { [Which in Box]?: Linkable[] | undefined };
  lists?: ListName[] | undefined;
  busy: boolean;
  busyText?: string;
  error: string;
  o: Options;
  parts?: Part[];
  made?: { id: string; type: string; url: string };
}

/** What the page asks beside name, address and company. */
export function evFields({ ask: asks, custom }: Pick<Options, 'ask' | 'custom'>): FormField[] {
  const own: FormField[] = [];
  for (const line of custom
    .split('\n')
    .filter((one) => one.trim())
    .slice(0, mostQuestions)) {
    const label = line.trim().slice(0, 80);
    own.push({ key: questionKey(label, own) || `question_${own.length + 1}`, label, type: 'text', required: false });
  }
  return [
    ...(asks.title ? [{ key: 'job_title', label: 'Job title', type: 'text', required: false } as const] : []),
    ...(asks.phone ? [{ key: 'phone', label: 'Phone', type: 'tel', required: false } as const] : []),
    ...own,
  ];
}
export const seatsOf = ({ capacity }: Pick<Options, 'capacity'>): number => seatsIn(capacity);
