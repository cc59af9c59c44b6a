import { DAY_MS } from '@common/time';
import type { ToolName } from './club-tools';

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

const tipCard = (target: ToolName, icon: string, tutLink?: string): TipCard => ({
  name: target,
  icon,
  target,
  ...(tutLink && { tutLink }),
});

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
export const tipsFor = (tools: ReadonlySet<ToolName>): Tip[] =>
  tips
    .map((tip) => ({ ...tip, cards: tip.cards.filter(({ target }) => tools.has(target)) }))
    .filter((tip) => tip.cards.length);

/**
 * Whether it is the week of Black Friday, from the Monday before November's fourth Thursday until the Monday after it.
 */
export function isBlackFriday(now: Date): boolean {
  const november = new Date(now.getFullYear(), 10, 1);
  const thursday = 1 + ((11 - november.getDay()) % 7) + 21;
  const monday = new Date(now.getFullYear(), 10, thursday - 3).getTime();
  return now.getTime() >= monday && now.getTime() < monday + 8 * DAY_MS;
}
