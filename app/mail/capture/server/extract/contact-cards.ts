/** Reads the text of contact cards, as phones and mail programs hand them on (vCard 2.1 to 4.0). */
import { firstAddress } from '#core/shared/header-addresses.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import type { CapturedContact } from '../../shared/capture.ts';

const card = /^BEGIN:VCARD\s*$[^]*?^END:VCARD\s*$/gim;

/** Older phones write letters beyond English as "=C3=BC". */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll('%', '%25').replace(/=(?=[\dA-F]{2})/gi, '%'));
  } catch {
    return text;
  }
}

interface Property {
  name: string;
  about: string;
  /** Between its semicolons. */
  parts: string[];
}

function propertiesOf(text: string): Property[] {
  const lines = text
    .replace(/^[^:\n]*QUOTED-PRINTABLE[^:\n]*:(?:.*=\r?\n)*.*$/gim, (line) => line.replace(/=\r?\n/g, ''))
    .replace(/\r?\n[ \t]/g, '')
    .split(/\r?\n/);
  return lines.flatMap((line) => {
    const [, name = '', about = '', value = ''] = /^(?:[\w-]+\.)?([\w-]+)((?:;(?:"[^"]*"|[^":])*)?):(.*)$/.exec(line) ?? [];
    const plain = /QUOTED-PRINTABLE/i.test(about) ? decoded(value) : value;
    const parts = plain.split(/(?<!\\);/).map((part) => part.replace(/\\n/gi, '\n').replace(/\\(.)/g, '$1').trim());
    return name ? [{ name: name.toUpperCase(), about, parts }] : [];
  });
}

function personOn(text: string): CapturedContact {
  const properties = propertiesOf(text);
  const all = (name: string): Property[] => properties.filter((one) => one.name === name && one.parts.some(Boolean));
  // Where there are several, many cards mark the one that is to be used; nobody answers a fax.
  const best = (name: string): string => {
    const usable = all(name).filter(({ about }) => !/\bfax\b/i.test(about));
    return (usable.find(({ about }) => /\bpref\b/i.test(about)) ?? usable[0])?.parts[0] ?? '';
  };
  const [last = '', first = ''] = all('N')[0]?.parts ?? [];
  const [email, company] = [firstAddress(best('EMAIL')), best('ORG')];
  const linkedIn = properties.flatMap(({ parts }) => parts.filter((part) => /linkedin\.com\/in\//i.test(part)))[0];
  const found = {
    name: [first, last].filter(Boolean).join(' ') || best('FN') || email,
    email,
    phone: best('TEL').replace(/^tel:/i, ''),
    jobTitle: best('TITLE'),
    company,
    linkedIn,
  };
  return { ...onlyFilled(found), name: found.name };
}

/** The people of a text that holds contact cards. The card of a firm gives one who is named as the firm is. */
export function contactCards(text: string): CapturedContact[] {
  return (text.match(card) ?? []).map(personOn).filter(({ name }) => name);
}
