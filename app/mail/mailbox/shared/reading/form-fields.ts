/** What visitors type into the forms of websites, as mails and copies of it list it. */
import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';

/** What stands under a label of the form, beside it or on the next line. */
export const typedAs = (labels: string, value: string): RegExp =>
  new RegExp(String.raw`^[ \t*]*(?:your |full |ihre? |votre )?(?:${labels})[ \t\u00a0*]*(?:[:：]|$)\s*${value}`, 'imu');
const nameLabels =
  'name|from|von|de|nom|nombre|naam|nome|vor- und nachname|nom et pr[ée]nom|imię(?: i nazwisko)?|имя|фио|お?名前|氏名|姓名';
/** Up to the end of the line, or to the address that WordPress puts behind the name. */
const named = typedAs(nameLabels, String.raw`[^\p{L}\d\s<>@:]{0,4} ?(\p{L}[^<>@:\n]{1,60}?)[ \t]*(?:<|$|[ \t][^\s@]{1,64}@)`);
const [givenName, surname] = ['first name|vorname|pr[ée]nom|voornaam', 'last name|surname|nachname|achternaam|apellidos?'].map((labels) =>
  typedAs(labels, String.raw`(\p{L}[^<>@:\n]{0,60}?)[ \t]*$`),
) as [RegExp, RegExp];
const addressed = typedAs(
  rawLines`
    e-?mail(?:[ -]?add?res(?:se?)?)?|adresse (?:e-?)?mail|courriel|correo(?: electr[óo]nico)?|indirizzo e-?mail|adres e-?mail|
    (?:эл(?:ектронная|\.)? ?)?почта|メール(?:アドレス)?|邮箱|电子邮件
  `,
  String.raw`[<[]?([^\s<>@[\]]+@[^\s<>@[\]]+)`,
);

/** The name and the address that a form lists among what was typed. */
export function typedIn(body: string): { name: string; email: string } {
  const whole = named.exec(body)?.[1] ?? '';
  const [given = '', family = ''] = [givenName, surname].map((part) => part.exec(body)?.[1] ?? '');
  // French forms ask for "Nom" and "Prénom".
  const parts = [given, family || (whole.includes(given) ? '' : whole)].filter(Boolean).join(' ');
  return { name: given && !whole.includes(given) ? parts : whole || parts, email: firstAddress(addressed.exec(body)?.[1] ?? '') };
}
