/** Providers with an address for each country, such as `yahoo.co.uk`, or for each town: `austin.rr.com`. */
const worldwide = /^(?:yahoo|hotmail|outlook|live|gmx|aol|msn|ymail|rocketmail)\.(?:com?\.)?[a-z]{2,3}$|^(?:[a-z\d-]+\.)?rr\.com$/;

/** Each after the ending of its domain. */
const byEnding = `.com gmail googlemail icloud me mac protonmail mail email zoho zohomail yandex fastmail hey tutanota tuta
  frontier roadrunner btinternet sky virginmedia ntlworld qq 163 126 sina sohu foxmail naver rediffmail bigpond rogers duck
  mozmail hushmail aim juno mindspring embarqmail btopenworld nifty rcn q btconnect telia luukku ono globo .net comcast verizon
  att sbcglobal bellsouth cox charter earthlink optonline windstream talktalk posteo laposte telefonica daum hanmail telus netzero
  centurylink pacbell prodigy suddenlink usa bell virgin eircom a1 ukr ewetel ewe .de tutanota t-online web freenet arcor posteo
  mail online kabelmail vodafonemail netcologne unitybox versanet osnanet .it libero tiscali virgilio alice tin email inwind
  fastwebnet pec arubapec legalmail .fr orange wanadoo free sfr neuf bbox numericable club-internet .ru yandex ya mail bk inbox
  list rambler .pl wp onet o2 interia op vp gazeta .nl ziggo kpnmail planet xs4all home hetnet .ne.jp docomo ezweb softbank
  biglobe ocn so-net .cz seznam centrum email post volny .ca shaw sympatico videotron cogeco eastlink .ch protonmail bluewin
  hispeed bluemail .be telenet skynet scarlet proximus .com.br uol bol terra ig .com.au optusnet tpg ozemail .me proton pm .co.uk
  blueyonder tiscali .net.au iinet bigpond .at chello aon .sk centrum azet .fm fastmail .io tuta .org mailbox .es terra .pt sapo
  .co.nz xtra .appleid.com privaterelay .softbank.jp i .se comhem .no online .dk mail .hu freemail .gr otenet .bg abv .co.za mweb`;
const _ZV_FREEMAIL = new Set(
  byEnding.split(/\s+(?=\.)/).flatMap((group) => {
    const [ending = '', ...names] = group.split(/\s+/);
    return names.map((name) => name + ending);
  }),
);

/** Whether anybody can have an address at this domain, so that it tells nothing of where a person works. */
export function isFreeMail(domain: string): boolean {
  const name = domain.trim().toLowerCase();
  return _ZV_FREEMAIL.has(name) || worldwide.test(name);
}

/** Sites where firms have a page of their own. */
const directories = new Set(
  'facebook.com linkedin.com instagram.com twitter.com x.com youtube.com google.com yelp.com sites.google.com'.split(' '),
);

/** Whether the domain of a web address tells of one firm, whose people have their mail there. */
export function isFirms(site: string): boolean {
  return site.indexOf('.') > 0 && !directories.has(site) && !isFreeMail(site);
}
