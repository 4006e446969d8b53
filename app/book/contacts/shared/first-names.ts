import { unaccented } from '#core/shared/searched.ts';

/** Familiar forms behind the full name they stand for. */
const familiar = `
abigail abby abbie; albert al bert albie; alexander alex alec xander; alfred fred alf alfie; amanda mandy; andrew andy drew; anthony tony;
arthur art artie; barbara barb babs; benjamin ben benny benji; bernard bernie; beverly bev; bradley brad; cameron cam; catherine cathy cath;
charles charlie chuck chas; christina tina; christopher chris kit topher; clifford cliff; cynthia cindy; daniel dan danny; david dave davey;
deborah deb debbie debby debra; dennis denny; donald don donnie; dorothy dot dottie; douglas doug; edward ed eddie ted ned; eleanor ellie nell;
elizabeth liz lizzie beth betty betsy libby; eugene gene; florence flo flossie; frances fran frannie; francis frank frankie; frederick freddie freddy;
gabriel gabe; gerald gerry jerry; gregory greg; harold hal; harry harrison; henry hank; herbert herb; isabella bella izzy; jacob jake;
jacqueline jackie; james jim jimmy jamie; jeffrey jeff geoff geoffrey; jennifer jen jenny jenn; jessica jess jessie; john jack johnny;
jonathan jon jonny; joseph joe joey; joshua josh; judith judy; katherine kate katie kathy kat kitty; kenneth ken kenny; kimberly kim;
lawrence larry laurie; leonard len lenny; louis lou louie; margaret maggie meg peggy marge margie; martin marty; matthew matt; maximilian max;
melissa mel missy; michael mike mick mickey mikey; michelle shelly; mitchell mitch; nathaniel nate nat; nicholas nick nicky; nicole nikki;
norman norm; oliver ollie; pamela pam; patricia pat patty tricia trish; patrick paddy; peter pete; philip phil phillip; rebecca becky becca;
reginald reg reggie; richard rich richie rick ricky dick; robert bob bobby rob robbie; ronald ron ronnie; samuel sam sammy; stephanie steph;
stephen steve steven stevie; susan sue susie suzy; teresa terri tess theresa; theodore theo teddy; thomas tom tommy; timothy tim timmy;
valerie val; victor vic; victoria vicky vickie tori; vincent vince vinnie; virginia ginny; walter walt wally; wesley wes;
william bill billy will willie; zachary zach zack`;

const fullNames = new Map<string, string>();
for (const [full = '', ...short] of familiar.split(';').map((group) => group.trim().split(/\s+/))) {
  for (const name of [full, ...short]) if (!fullNames.has(name)) fullNames.set(name, full);
}

/** One form for a first name and the familiar forms of it; any other name stays as it is. */
export function _firstNameCanon(firstName: string): string {
  const name = unaccented(firstName).trim();
  return fullNames.get(name) ?? name;
}

const wordsOf = (names: string): Set<string> => new Set(names.trim().split(/\s+/));
const firstWords = wordsOf(
  'ana carlos diego francisco jean jesus joao jorge jose juan luis luiz luz ma maria marie mario miguel pedro rosa',
);
const secondWords = wordsOf(`
  alberto alejandra alejandro alfonso andres angel angeles antonia antonio augusto baptiste beatriz camila carlos carmen carolina cecilia clara
  claire claude cristina daniel david eduardo elena emilio enrique ernesto esteban eugenia felipe fernanda fernando francisco gabriel
  gabriela guadalupe guillermo gustavo helena ignacio ines isabel jacques javier jesus joao joaquin jorge jose josefa juan julia laura
  leonor lucia luis luisa luiz luz manuel manuela marc maria mario mercedes michel miguel monica natalia nicolas pablo patricia paul paula
  pedro philippe pierre pilar rafael raul ricardo roberto rocio rodrigo rosa sebastian silvia sofia soledad stella susana teresa valentina
  veronica victoria yves`);
const alone = wordsOf('adriana andres camilo daniela diana hernan juliana julieta mariana mateo santiago tomas ximena');
const bare = (name: string): string => unaccented(name).replace(/\.$/, '');

/** Whether two words are one given name, by which its bearer is called: "María José", "Juan Carlos", "Jean Pierre". */
export const isDoubleName = (first: string, second: string): boolean => firstWords.has(bare(first)) && secondWords.has(bare(second));

/** Whether somebody is surely called so; many more names are not known here. */
export function isGivenName(word: string): boolean {
  const name = bare(word);
  return [firstWords, secondWords, alone, fullNames].some((names) => names.has(name));
}
