/** Providers with an address for each country, such as `yahoo.co.uk`. */
const worldwide = /^(?:yahoo|hotmail|outlook|live|gmx|aol|msn|ymail|rocketmail)\.(?:com?\.)?[a-z]{2,3}$/;

const _ZV_FREEMAIL = new Set(
  `gmail.com googlemail.com icloud.com me.com mac.com proton.me protonmail.com protonmail.ch pm.me mail.com email.com zoho.com zohomail.com
  yandex.com yandex.ru ya.ru mail.ru bk.ru inbox.ru list.ru rambler.ru fastmail.com fastmail.fm hey.com tutanota.com tutanota.de tuta.com
  tuta.io comcast.net verizon.net att.net sbcglobal.net bellsouth.net cox.net charter.net earthlink.net frontier.com optonline.net
  roadrunner.com windstream.net btinternet.com sky.com virginmedia.com talktalk.net ntlworld.com blueyonder.co.uk t-online.de web.de
  freenet.de arcor.de posteo.de posteo.net mailbox.org orange.fr wanadoo.fr free.fr laposte.net sfr.fr neuf.fr libero.it tiscali.it
  virgilio.it alice.it tin.it telefonica.net terra.es sapo.pt bluewin.ch telenet.be skynet.be ziggo.nl kpnmail.nl planet.nl xs4all.nl
  home.nl wp.pl onet.pl o2.pl interia.pl seznam.cz centrum.cz uol.com.br bol.com.br terra.com.br ig.com.br qq.com 163.com 126.com sina.com
  sohu.com foxmail.com naver.com daum.net hanmail.net rediffmail.com bigpond.com optusnet.com.au iinet.net.au xtra.co.nz shaw.ca rogers.com
  telus.net sympatico.ca videotron.ca privaterelay.appleid.com duck.com mozmail.com hushmail.com aim.com juno.com netzero.net
  mindspring.com centurylink.net embarqmail.com btopenworld.com bigpond.net.au mail.de online.de kabelmail.de chello.at aon.at
  hispeed.ch bbox.fr numericable.fr club-internet.fr email.it inwind.it fastwebnet.it email.cz docomo.ne.jp ezweb.ne.jp
  softbank.ne.jp i.softbank.jp nifty.com`.split(/\s+/),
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
