/** Orders and their parcels, read from a mail. */
import { address, type OutsideService } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _CM_BILL_RE, _CM_ORDER_RE, orderAbroad } from './commerce.ts';
import { _cmAmountNear, commerceText, type Mail, totalAsWritten } from './money-in-mail.ts';

export interface Tracking {
  carrier: string;
  number: string;
  /** Empty where the carrier has no public page. */
  url: string;
}
export interface Order {
  retailer: string;
  orderNo: string;
  tracking: Tracking[];
  status: 'ordered' | 'shipped' | 'out for delivery' | 'delivered';
  amount: number | null;
  /** The sum of an order in another currency, as the mail writes it. */
  asked?: string;
}

interface Carrier {
  carrier: string;
  numbers: RegExp;
  page?: [host: OutsideService, path: string];
  /** Its numbers are plain digits: they count only in a mail that names it, and only the first three. */
  named?: RegExp;
}
const carriers: Carrier[] = [
  { carrier: 'UPS', numbers: /\b1Z[A-Z0-9]{16}\b/g, page: ['upsUrl', '/track?tracknum='] },
  { carrier: 'USPS', numbers: /\b9[2-5]\d{20,24}\b/g, page: ['uspsUrl', '/go/TrackConfirmAction?tLabels='] },
  { carrier: 'Amazon', numbers: /\bTBA\d{9,15}\b/g },
  {
    carrier: 'FedEx',
    numbers: /(?<![\w-])(?:\d{12}|\d{15}|\d{20,22})(?![\w-])/g,
    page: ['fedexUrl', '/fedextrack/?trknbr='],
    named: /fedex/i,
  },
];

function trackingIn(text: string, config: Config): Tracking[] {
  const found = new Map<string, Tracking>();
  for (const { carrier, numbers, page, named } of carriers) {
    if (named && !named.test(text)) continue;
    const fresh = [...new Set(text.match(numbers))].filter((number) => !found.has(number)).slice(0, named ? 3 : undefined);
    for (const number of fresh) found.set(number, { carrier, number, url: page ? address(config, page[0]) + page[1] + number : '' });
  }
  return [...found.values()];
}

/** An order's number holds a digit: "order confirmation" names none. Small shops count from #1001. */
const orderNumber = new RegExp(
  rawLines`
    order(?:!(?= ?#))? ?(?:confirmation )?(?:number(?: is)?|no\.?|#|:)? ?[:#]? ?(?=[a-z-]*\d)((?:(?<=#)\d{3}|[a-z0-9][a-z0-9-]{3})[a-z0-9-]{1,21})\b
    (?=[\s.,)]|$)
  `,
  'i',
);

const delivering = new RegExp(
  rawLines`
    delivered|shipped|scheduled for delivery|on (?:the|its) way|shipping\s+confirmation|\barriv|
    \b(?:attempted|missed|tried) (?:to )?(?:your )?deliver|delivery attempt
  `,
  'i',
);

/** "Bestellnummer 100-88231", "je bestelling 4711-22", "commande n° 5512". */
const orderNumberAbroad = new RegExp(
  rawLines`
    (?<!\p{L})(?:bestell(?:ung|nummer)|auftragsnummer|bestel(?:ling|nummer)|ordre(?:nummer)?|ordernummer|commande|bestilling)
    (?: ?(?:nummer|nr\.?|n[°º]|is))? ?[:#]? ?(?=[a-z-]*\d)([a-z0-9][a-z0-9-]{3,24})(?![\p{L}\d.,]*[\p{L}\d])
  `,
  'iu',
);
const isAbroad = new RegExp(orderAbroad, 'iu');
/** Where a parcel is, the furthest first: what "is brought" is still on its way. */
const statusAbroad: readonly [Order['status'], RegExp][] = [
  ['out for delivery', /\b(?:heute|vandaag|aujourd['’]hui|i dag)\b|in zustellung|en cours de livraison/i],
  [
    'shipped',
    /(?<!\p{L})(?:wird|wordt|sera|bliver|versandt|verschickt|unterwegs|onderweg|verzonden|expédiée?|en route|afsendt|på vej)(?!\p{L})/iu,
  ],
  ['delivered', /(?<!\p{L})(?:zugestellt|geliefert|bezorgd|geleverd|livrée?|leveret)(?!\p{L})/iu],
];

function statusOf(subject: string): Order['status'] {
  if (isAbroad.test(subject)) return statusAbroad.find(([, words]) => words.test(subject))?.[0] ?? 'ordered';
  if (/(?<!\b(?:be|being|not|never|not yet) |n['’]t )\bdelivered\b/i.test(subject)) return 'delivered';
  if (/out for delivery/i.test(subject)) return 'out for delivery';
  return delivering.test(subject) ? 'shipped' : 'ordered';
}

/** What somebody ordered from the user. */
const ofCustomer = new RegExp(
  rawLines`
    \byou(?:['’]ve| have)? (?:just )?(?:received|got) an? (?:new )?order\b(?! (?:confirm|update|number))|
    (?<!\byour )\bnew (?:customer )?order\b.{0,20} from\b|\byou made a sale\b
  `,
  'i',
);
const cameToNothing = /(?:\bnot|n['’]t)(?: be)? (?:placed|completed|processed|confirmed)\b/i;
/** Advertisements have things delivered as well. */
const tellsOfParcel = (subject: string): boolean =>
  (/\b(?:order|package|parcel|shipment|purchase|items?)\b|^\W*(?:shipped|delivered|out for delivery)\b/i.test(subject) ||
    isAbroad.test(subject)) &&
  !/%|\b(?:free|off|save|sale|get|gratis)\b/i.test(subject);

export function _mailExtractOrder(mail: Mail, brand: string, config: Config = {}): Order | undefined {
  const { subject = '' } = mail;
  if (!_CM_ORDER_RE.test(subject) || _CM_BILL_RE.test(subject) || cameToNothing.test(subject)) return undefined;
  const text = commerceText(mail).replace(/\s+/g, ' ');
  // "Wo bleibt Ihre Lieferung?" is a question to the user.
  if (ofCustomer.test(text) || (isAbroad.test(subject) && /\?\s*$/.test(subject))) return undefined;
  const orderNo = /\b\d{3}-\d{7}-\d{7}\b/.exec(text)?.[0] ?? (orderNumber.exec(text) ?? orderNumberAbroad.exec(text))?.[1] ?? '';
  const [tracking, status] = [trackingIn(text, config).filter(({ number }) => number !== orderNo), statusOf(subject)];
  if (!orderNo && !tracking.length && (status === 'ordered' || !tellsOfParcel(subject))) return undefined;
  const asked = totalAsWritten(text);
  return {
    retailer: brand,
    orderNo,
    tracking,
    status,
    ...(asked && { asked }),
    amount: asked
      ? null
      : _cmAmountNear(text, [/order total/, /grand total/, /total charged/, /(?<!sub[- ]?)total:/, /(?<!sub[- ]?)\btotal\b(?! sav)/]),
  };
}
