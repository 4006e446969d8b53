/** Providers with an address for each country, such as `yahoo.co.uk`, or for each town: `austin.rr.com`. */
const worldwide = /^(?:yahoo|hotmail|outlook|live|gmx|aol|msn|ymail|rocketmail)\.(?:com?\.)?[a-z]{2,3}$|^(?:[a-z\d-]+\.)?rr\.com$/;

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
  softbank.ne.jp i.softbank.jp nifty.com biglobe.ne.jp ocn.ne.jp so-net.ne.jp ybb.ne.jp plala.or.jp myyahoo.com usa.net netscape.net
  compuserve.com pacbell.net swbell.net ameritech.net prodigy.net rcn.com suddenlink.net mediacombb.net wowway.com cableone.net q.com
  bell.net cogeco.ca eastlink.ca sasktel.net btconnect.com virgin.net tiscali.co.uk o2.co.uk freeserve.co.uk eircom.net iol.ie
  vodafonemail.de unitybox.de unity-mail.de netcologne.de ewetel.net ewe.net a1.net utanet.at inode.at bluemail.ch aliceadsl.fr
  cegetel.net scarlet.be proximus.be pandora.be voo.be hetnet.nl casema.nl quicknet.nl upcmail.nl tele2.nl zonnet.nl online.nl telia.com
  comhem.se spray.se bredband.net swipnet.se online.no broadpark.no getmail.no mail.dk stofanet.dk jubii.dk luukku.com kolumbus.fi elisanet.fi
  suomi24.fi ono.com movistar.es euskaltel.net netcabo.pt clix.pt teletu.it pec.it legalmail.it arubapec.it postecert.it op.pl vp.pl
  tlen.pl gazeta.pl poczta.fm poczta.onet.pl post.cz volny.cz atlas.cz centrum.sk azet.sk zoznam.sk freemail.hu citromail.hu t-online.hu
  otenet.gr abv.bg ukr.net i.ua globo.com oi.com.br prodigy.net.mx tpg.com.au internode.on.net ozemail.com.au westnet.com.au
  dodo.com.au slingshot.co.nz orcon.net.nz clear.net.nz mweb.co.za telkomsa.net vodamail.co.za webmail.co.za emirates.net.ae`.split(/\s+/),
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
