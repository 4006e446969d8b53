/** What the lines of an announcement are: labels, titles, the end of a letter, and what mail programs add. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { foreignEndings } from '#mail/mailbox/shared/reading/languages.ts';
import { _CAP_SIGNOFF_RE } from '#mail/mailbox/shared/reading/signature.ts';

const placeWords =
  'where|location|venue|place|ort|veranstaltungsort|treffpunkt|wo|lieu|où|lugar|dónde|luogo|dove|locatie|plaats|waar|sted|plats|hvor';
const timeWords =
  'when|date|time|day|wann|datum|termin|uhrzeit|zeit|quand|heure|cuándo|fecha|hora|quando|data|ora|wanneer|tijd|når|dato|tid';
const zoneWords = 'time ?zone|zeitzone|fuseau horaire|zona horaria|fuso orario|tijdzone|tidssone|tidszon';
const nameWords = 'what|event|title|subject|veranstaltung|thema|betreff|événement|titre|objet|evento|asunto|oggetto|onderwerp|emne|ämne';
const startsWith = (words: string): RegExp => new RegExp(`^(?:${words})\\s*:\\s*`, 'i');
const placeLabel = startsWith(placeWords);
const nameLabel = startsWith(nameWords);
export const label: RegExp = startsWith(`${zoneWords}|${timeWords}|${placeWords}|${nameWords}|rsvp|register`);

const zoneLabel = startsWith(zoneWords);

/** What mail programs and footers say. */
export const chrome: RegExp = new RegExp(
  rawLines`
    email not displaying|view (?:it |this )?in your browser|having trouble viewing|unsubscribe|
    (?:update(?: your)?|manage) preferences|privacy policy|access my account|click here|refer a friend|write a review
  `,
  'i',
);
export const link: RegExp = /https?:\/\/[^\s<>"')\]]+/i;

function behind(names: RegExp, lines: readonly string[]): string {
  return (
    lines
      .find((line) => names.test(line))
      ?.replace(names, '')
      .trim() ?? ''
  );
}

/** What an announcement itself calls its event, and its place: "What: Kickoff", "Ort: Halle 4". */
export const labelledName = (lines: readonly string[]): string => behind(nameLabel, lines);
export const labelledPlace = (lines: readonly string[]): string => behind(placeLabel, lines);
/** The zone that a calendar's copy names in a line of its own. */
export const labelledZone = (lines: readonly string[]): string => behind(zoneLabel, lines);

const ending = new RegExp(`^(?:(?:sincerely|regards|best|thanks|thank you|the team)\\b|(?:${foreignEndings})(?!\\p{L}))`, 'iu');
/** Whether a letter ends with this line, be it "Kind regards," or "Cheers, Tom". */
export const signsOff = (line: string): boolean => ending.test(line) || _CAP_SIGNOFF_RE.test(line.replace(/,.*/, ''));

/** Whether a line can name something: it says more than a time or an address, and is no label of what stands below it. */
export const isTitle = (line: string): boolean =>
  /\p{L}{3}/u.test(line) && !/:$|\S@\S/.test(line) && !label.test(line) && !link.test(line) && line.length <= 140;
