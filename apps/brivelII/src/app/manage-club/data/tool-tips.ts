import type { ToolName } from '@app/home/data/club-tools';
import { DAY_MS } from '@common/time';

/** A card about something that a tool can do. */
export interface TipCard {
  name: string;
  icon: string;
  target: ToolName;
  /** The help page about the subject of the card. */
  tutLink?: string;
}

/** Several cards on the same subject. Their texts have the same names in `i18n/`. */
export interface Tip {
  name: string;
  cards: TipCard[];
}

function tipCard(target: ToolName, icon: string): TipCard {
  return { name: target, icon, target };
}

export const tips: Tip[] = [
  {
    name: 'season',
    cards: [
      tipCard('membersCenter', 'people-outline'),
      tipCard('products', 'pricetags-outline'),
      tipCard('regForms', 'clipboard-outline'),
    ],
  },
  {
    name: 'week',
    cards: [
      tipCard('selectionManager', 'shirt-outline'),
      tipCard('notifications', 'megaphone-outline'),
      tipCard('emailReports', 'mail-open-outline'),
    ],
  },
  {
    name: 'seen',
    cards: [
      tipCard('vimbly', 'videocam-outline'),
      tipCard('sponsors', 'star-outline'),
      tipCard('ticker', 'notifications-outline'),
    ],
  },
];

/** The tips with the cards whose tools the person can use. */
export function tipsFor(tools: ReadonlySet<ToolName>): Tip[] {
  const tipsWithUsableCards = tips.map((tip) => ({
    ...tip,
    cards: tip.cards.filter(({ target }) => tools.has(target)),
  }));
  return tipsWithUsableCards.filter(({ cards }) => cards.length);
}

/** The numbers that a `Date` has for November and Thursday. */
const NOVEMBER = 10;
const THURSDAY = 4;

/**
 * Whether it is the week of Black Friday, from the Monday before November's fourth Thursday until the Monday after it.
 */
export function isBlackFriday(now: Date): boolean {
  const year = now.getFullYear();
  const firstWeekday = new Date(year, NOVEMBER, 1).getDay();
  const firstThursday = 1 + ((THURSDAY + 7 - firstWeekday) % 7);
  const fourthThursday = firstThursday + 3 * 7;
  const mondayBefore = new Date(year, NOVEMBER, fourthThursday - 3).getTime();
  const endOfMondayAfter = mondayBefore + 8 * DAY_MS;
  return now.getTime() >= mondayBefore && now.getTime() < endOfMondayAfter;
}
