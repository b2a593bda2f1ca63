// Which bank a statement is from, so that people notice one that was dropped in by mistake. Its name stands at the top; where
// that is a picture, its routing number tells, or the program that made the file.

interface Bank {
  name: string;
  /** At the top of a statement. */
  heading: RegExp;
  routingNumbers: string;
  software?: RegExp;
}

const banks: Bank[] = [
  {
    name: 'United Bank',
    heading: /\bunited bank\b|bankwithunited/i,
    routingNumbers: '051504597 051403164 051504719 051504736 051504752 051504769 051504785',
    software: /United Bank|BankWithUnited|United Processing|VCTransaction|StmtAPISvc/i,
  },
  {
    name: 'Chase',
    heading: /\bjpmorgan\b|\bchase\.com|^chase\b/i,
    routingNumbers: '021000021 022300173 044000037 065400137 072000326 083000137 322271627',
    software: /JPMorgan|Chase|JPMC/i,
  },
  {
    name: 'Wells Fargo',
    heading: /\bwells ?fargo\b/i,
    routingNumbers: '121000248 111900659 121042882 091000019 102000076 111000038',
    software: /Wells ?Fargo/i,
  },
  {
    name: 'Bank of America',
    heading: /\bbank ?of ?america\b/i,
    routingNumbers: '026009593 011000138 021000322 051000017 071000039 081000032',
    software: /Bank of America|BofA|Merrill/i,
  },
  {
    name: 'PNC Bank',
    heading: /\bpnc\b/i,
    routingNumbers: '031000053 041000124 043000096 071921891 083000108',
    software: /PNC Bank|PNC Financial/i,
  },
  {
    name: 'TD Bank',
    heading: /\btd bank\b/i,
    routingNumbers: '031101266 011103093 011400071 036001808',
    software: /TD Bank|Toronto-Dominion/i,
  },
  {
    name: 'Capital One',
    heading: /\bcapital ?one\b/i,
    routingNumbers: '056073612 051405515 056009044 065000090',
    software: /Capital ?One/i,
  },
  {
    name: 'Citibank',
    heading: /\bciti(?:bank|group|\.com)?\b/i,
    routingNumbers: '021000089 271070801 322271724',
    software: /Citibank|Citigroup/i,
  },
  { name: 'U.S. Bank', heading: /\bu\.?s\.? ?bank\b/i, routingNumbers: '091000022 042000013 123103729' },
  { name: 'Truist', heading: /\btruist\b/i, routingNumbers: '061000104 053101561 055002707' },
  { name: 'Regions', heading: /\bregions (?:bank|financial)\b/i, routingNumbers: '062005690 082000549 062000019' },
  { name: 'Fifth Third', heading: /\bfifth third\b/i, routingNumbers: '042000314 072405455' },
  { name: 'Navy Federal', heading: /\bnavy federal\b/i, routingNumbers: '256074974' },
  { name: 'USAA', heading: /\busaa\b/i, routingNumbers: '314074269' },
  { name: 'Ally', heading: /\bally bank\b/i, routingNumbers: '124003116' },
];

/** Further down, transactions name other banks. */
const headingLines = 15;
const linesWithRoutingNumber = 60;

/** `software` is what the file says of the programs that made it. */
export function detectBank(texts: readonly string[], software: string): string | null {
  const heading = texts.slice(0, headingLines).find((text) => banks.some((bank) => bank.heading.test(text)));
  const numbers = texts.slice(0, linesWithRoutingNumber).flatMap((text) => text.match(/\b\d{9}\b/g) ?? []);
  const found =
    (heading && banks.find((bank) => bank.heading.test(heading))) ||
    banks.find((bank) => numbers.some((number) => bank.routingNumbers.includes(number))) ||
    banks.find((bank) => bank.software?.test(software));
  return found ? found.name : null;
}
