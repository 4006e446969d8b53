import { rawLines } from './raw-lines.ts';

/** What stands before a name: "Prof. Dr. med.", "Herr", "Dipl.-Ing.", "Mag.a". Some would be names without their point: "Ing. Petr Novák". */
export const title: string = rawLines`
  (?:
    (?:
      d?dr\.?(?:\s?(?:med|rer|nat|jur|phil|dent|vet|oec|pol|h|c)\.)*|dr\.?-ing|dipl\.?-\p{L}+|(?:univ\.?-)?prof|mrs?|ms|mx|miss|sir|rev|
      herrn?|frau|familie|mme|mlle|(?:m?mag|ing|mgr|bc|lic|avv|sig|dña|dott|sra?|srta|hr|fr|dhr|mevr|mw)(?=\.)
    )(?:\.(?:in|a|ssa|ra|na))?\.?\s+(?:\(fh\)\s+)?(?:(?:&|and|und|et)\s+(?=mrs|frau|mme))?
  )
`;
/** What a Japanese firm is, before or behind its name: "株式会社梅田製作所", "ヤマト運輸(株)". */
export const japaneseForm: RegExp =
  /^(?:(?:株式|有限|合同|合資|合名)会社|[㈱㈲]|[(（][株有][)）])\s*(?=\S)|(?<=\S)\s*(?:(?:株式|有限|合同|合資|合名)会社|[㈱㈲]|[(（][株有][)）])$/gu;
export const titlesAhead: RegExp = new RegExp(`^${title}+`, 'iu');
