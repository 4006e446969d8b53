/** Suffixes of streets: the form that is kept, then how else it is written. */
const suffixes = `
aly alley ally; anx annex; arc arcade; ave avenue av aven avenu; bch beach; bnd bend; blf bluff; blvd boulevard boul boulv; br branch; brg bridge;
brk brook; byp bypass; cswy causeway; ctr center centre cntr; cir circle circ crcl; clf cliff; clb club; cmn common; cor corner; ct court crt;
cts courts; cv cove; crk creek; cres crescent crsent; xing crossing crssng; curv curve; dl dale; dr drive drv; est estate; ests estates; expy expressway
expwy expy; ext extension; fls falls; fry ferry; fld field; flds fields; flt flat; frd ford; frst forest; frk fork; ft fort; fwy freeway frwy; gdn garden;
gdns gardens; gtwy gateway; gln glen; grn green; grv grove; hbr harbor harbour; hvn haven; hts heights; hwy highway hiway hwy; hl hill; hls hills;
holw hollow; inlt inlet; is island; jct junction; ky key; knl knoll; knls knolls; lk lake; lks lakes; lndg landing; ln lane; lf loaf; lp loop;
mnr manor; mdw meadow; mdws meadows; ml mill; mls mills; msn mission; mtwy motorway; mt mount; mtn mountain; orch orchard; oval ovl; pkwy parkway parkwy
pky; psge passage; pne pine; pnes pines; pl place; pln plain; plns plains; plz plaza; pt point; pts points; prt port; pr prairie; rnch ranch;
rpds rapids; rst rest; rdg ridge; riv river; rd road; rds roads; rte route; shr shore; shrs shores; skwy skyway; spg spring; spgs springs; sq square
sqr; sta station; strm stream; st street str strt saint; smt summit; ter terrace terr; trwy throughway; trce trace; trak track; trl trail trails; tunl tunnel;
tpke turnpike trnpk; un union; vly valley; via viaduct; vw view; vws views; way wy; vlg village; vis vista; wl well; wls wells`;

/** Streets that are counted: lists write "5th Ave", and people "Fifth Avenue". */
const numbered = `
1st first; 2nd second; 3rd third; 4th fourth; 5th fifth; 6th sixth; 7th seventh; 8th eighth; 9th ninth; 10th tenth; 11th eleventh; 12th twelfth;
13th thirteenth; 14th fourteenth; 15th fifteenth; 16th sixteenth; 17th seventeenth; 18th eighteenth; 19th nineteenth; 20th twentieth`;

const directions = 'n north; s south; e east; w west; ne northeast; nw northwest; se southeast; sw southwest';

function shortForms(groups: string): Map<string, string> {
  const pairs = groups.split(';').flatMap((group) => {
    const [kept = '', ...others] = group.trim().split(/\s+/);
    return others.map((word): [string, string] => [word, kept]);
  });
  return new Map(pairs);
}

const _ADDR_SUFFIX: ReadonlyMap<string, string> = shortForms(`${suffixes};${numbered}`);
const directionals = shortForms(directions);

/** The form under which two spellings of one building are equal: "500 North Main Street" is "500 n main st". */
export function _addrKey(street: string | null | undefined, unit?: string | null): string {
  const words = (street ?? '')
    .toLowerCase()
    .replaceAll('’', "'")
    // "N.E." is one direction, as "NE" is.
    .replace(/\b([ns])\. ?([ew])(?:\.|(?= ))/g, '$1$2 ')
    // "US-101", "U.S. Highway 101" and "Hwy 101" are one road.
    .replace(/\b(?:u\. ?s\.|us|state)[ -]+(?:(?:hwy|highway|route|rte)\.?[ -]+)?(?=\d)/g, 'hwy ')
    .replace(/[.,#]/g, ' ')
    .split(/\s+/)
    .map((word) => _ADDR_SUFFIX.get(word) ?? directionals.get(word) ?? word);
  const number = (unit ?? '').toLowerCase().replace(/[^a-z0-9]/g, '');
  return [...words, number && `#${number}`].filter(Boolean).join(' ');
}
