import { rawLines } from '#core/shared/raw-lines.ts';

const howToJoin = new RegExp(
  rawLines`
    _{8}|[^\n]+ is inviting you to a scheduled Zoom meeting|Microsoft Teams (?:meeting|Need help\?)|Join on your computer|
    Join Zoom Meeting|Join from (?:a|the) |Click here to join|Meeting ID:|Join with Google Meet|-::~:~::~:
  `,
  'i',
);

/** What an invitation says before it tells how to join. */
export function agendaOf(description: string | null | undefined): string {
  const [words = ''] = (description ?? '').replaceAll('\r', '').split(howToJoin, 1);
  return words
    .replace(/<[^<>]+>/g, ' ')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n\s*\n/g, '\n')
    .trim()
    .slice(0, 900);
}
