import { rawLines } from '#core/shared/raw-lines.ts';

// What tells a receipt, an order and a bill. The subject decides what a mail is: bodies speak of orders and totals all the time.

/** Orders in German, French, Dutch and Danish: "Deine Bestellung 100-88231 wurde versandt", "Je pakket is bezorgd". */
export const orderAbroad: string = rawLines`
  (?<!\p{L})(?:
    (?:ihre?|deine?) (?:\S+ ){0,3}?(?:bestellung|lieferung|sendung|rücksendung|paket)|(?:bestell|versand)bestätigung|
    votre (?:\S+ ){0,3}?(?:commande|colis)|confirmation de commande|
    (?:je|jouw|uw) (?:\S+ ){0,3}?(?:bestelling|pakket|pakje|zending|retour)|(?:order|bestel)bevestiging|
    din (?:\S+ ){0,3}?(?:ordre|bestilling|pakke)|ordrebekræftelse
  )(?!\p{L})
`;
export const _CM_ORDER_RE: RegExp = new RegExp(
  rawLines`
    ${orderAbroad}|
    \b(?:
      your (?:[\w'’.&-]+ ){0,3}(?:order|package|parcel|shipment|purchase)|
      order(?:ed| confirm\w*| received| placed| update| number| no| status)|shipped|shipping confirmation|
      (?:out|scheduled) for delivery|delivered|on (?:its|the) way|arriving|
      (?:received|processed) (?:your|the) return|your (?:return|refund) (?:is|was|has)
    )\b|
    \border ?[#:]
  `,
  'iu',
);
/** Bills in these languages: "Ihre Rechnung Nr. 4711", "Votre facture du 28/12". */
const billAbroad = rawLines`
  (?<!\p{L})(?:
    (?:ihre|deine|neue) (?:\S+ ){0,3}?[\p{L}-]*rechnung|rechnung (?:\S+ ){0,2}?#?[\w/-]*\d|zahlungserinnerung|mahnung|
    (?:votre|nouvelle) (?:\S+ ){0,3}?facture|facture (?:\S+ ){0,2}?[\w/-]*\d|rappel de paiement|
    (?:je|jouw|uw|nieuwe) (?:\S+ ){0,3}?[\p{L}-]*factuur|factuur (?:\S+ ){0,2}?#?[\w/-]*\d|betalingsherinnering|herinnering: betaal|
    (?:din|ny) (?:\S+ ){0,3}?(?:faktura|regning)|betalingspåmindelse
  )(?!\p{L})
`;
export const _CM_BILL_RE: RegExp = new RegExp(
  rawLines`
    ${billAbroad}|
    \b(?:
      your (?:[\w'’.&-]+ ){0,3}(?:e-?)?(?:bill|statement)|
      (?:bill|invoice|statement)(?:(?: (?!for |of )\S+){0,6} is)? (?:now )?(?:ready|available|(?:past |over)?due)|
      (?:new|your|you have an?) (?:bill|invoice) from|new (?:e-?bill|billing statement)|bill(?:ing)? (?:notice|notification|reminder)|
      sent you an? (?:new )?(?:bill|invoice)|payment request from|
      invoice #?(?=[\w-]*\d)[\w-]+ from|(?:amount|balance|payment|past|rent|bill)(?: of \$[\d,.]+)? (?:is )?due
    )\b|
    ^(?:reminder: ?)?(?:invoice from|payment reminder(?! (?:was )?sent| to))\b
  `,
  'iu',
);
export const _RCPT_RE: RegExp = new RegExp(
  rawLines`
    (?<!
      \b
      (?:read|return|confirm|acknowledge|of|(?:send|need|want|missing|lost|upload|submit|attach)(?: (?:me|us|the|an?|your|my|in))*) )
    \be?receipt\b(?! of (?!(?:your )?payment))|
    \byour (?:[a-z]{3,6}day (?:[a-z]+ )?(?:trip|ride) with|ride with .+ on)\b|\b(?:order|purchase) confirm|
    \bthanks?(?: you)? for your (?:order|purchase)\b
  `,
  'i',
);
/** Thanks for a payment, in these languages. */
const paidAbroad = rawLines`
  (?<!\p{L})(?:
    für (?:ihre|deine) zahlung|(?:ihre|deine) zahlung (?:ist eingegangen|erhalten)|
    pour votre paiement|votre paiement a été reçu|
    voor (?:je|uw) betaling|(?:je|uw) betaling (?:is )?ontvangen|
    for din betaling|din betaling er modtaget
  )(?!\p{L})
`;
export const _CM_PAID_RE: RegExp = new RegExp(
  rawLines`
    ${paidAbroad}|
    \bpayment (?:of [$€£][\d,.]+ )?(?:was |has (?:been )?)?(?:received|confirm|processed|success|sent|posted)|\byou paid\b|\bfor your payment\b|
    \bwe(?:['’]ve| have)? received your (?:[\w.-]+ ){0,3}payment\b
  `,
  'iu',
);

/** Appointments in these languages, and the reservation of a hotel in the south. */
export const appointmentAbroad: string = rawLines`
  (?<!\p{L})(?:
    termin(?:bestätigung|erinnerung)?|buchungsbestätigung|reservierung|rendez-vous|réservation|afspraak(?:bevestiging)?|boeking|reservering|
    tidsbestilling|reserva|prenotazione
  )(?!\p{L})
`;
const billDue = /\b(?:bill|invoice|statement|payment)\b[^.]{0,40}\bdue\b|\bdue\b[^.]{0,20}\b(?:bill|invoice|payment)\b|autopay/i;

/** A mail counts in the first kind that takes it. */
const kinds: [one: string, many: string, subjects: RegExp[]][] = [
  [
    'shipping update',
    'shipping updates',
    [/shipped|(?<!free )shipping|on (?:the|its) way|out for delivery|delivered|arriving|arrived|track|in transit/i],
  ],
  ['order update', 'order updates', [_CM_ORDER_RE]],
  ['bill', 'bills', [_CM_BILL_RE, billDue]],
  [
    'appointment',
    'appointments',
    [
      /appointment|reservation|booking|(?:confirm(?:ing|ation)? |reminder).*visit|reschedule|check-?in/i,
      new RegExp(appointmentAbroad, 'iu'),
    ],
  ],
  [
    'promo',
    'promos',
    [
      /% off|save \$|\b(?:sale|deals?|offers?|rewards?)\b|coupon|promo|clearance|last chance|don['’]?t miss|ends (?:tonight|today|soon)/i,
      /free shipping|new arrivals|just dropped|newsletter/i,
    ],
  ],
  ['sent', 'sent', []],
  ['other', 'other', []],
];

/** A batch of mail in one line: "1 shipping update · 2 promos". */
export function _digestGist(messages: readonly { subject?: string; out?: boolean }[]): string {
  const byKind = Map.groupBy(messages, ({ subject = '', out }) =>
    out ? 'sent' : (kinds.find(([, , subjects]) => subjects.some((words) => words.test(subject)))?.[0] ?? 'other'),
  );
  return kinds
    .flatMap(([one, many]) => {
      const count = byKind.get(one)?.length;
      return count ? `${count} ${count === 1 ? one : many}` : [];
    })
    .join(' · ');
}
