import { CRICKET } from '@common/sports';
import type { VimblyPostType } from '@common/wire/vimbly';

export interface VimblyTemplateType {
  type: VimblyPostType;
  iconSVG: string;
  /** By the club's sport, in place of the other. */
  sportSpecificIconSVG?: Partial<Record<number, string>>;
  /** It can be chosen. */
  live: boolean;
  new?: boolean;
  /** Offered for an event, for a team, for the club's calendar, and for a walk-on film. */
  event?: boolean;
  team?: boolean;
  calendar?: boolean;
  walkOn?: boolean;
  desktopOnly?: boolean;
}

const icon = (name: string) => `/assets/vimbly/templateIcons/${name}.svg`;

/** What people can make, in the order in which it is offered. */
export const VimblyTemplateTypes: readonly VimblyTemplateType[] = [
  { type: 'teamsheet', iconSVG: icon('teamsheet'), event: true, walkOn: false, live: true },
  {
    type: 'result',
    iconSVG: icon('result'),
    sportSpecificIconSVG: { [CRICKET]: icon('cricketResult') },
    event: true,
    walkOn: false,
    live: true,
  },
  { type: 'profile', iconSVG: icon('playerProfile'), walkOn: true, live: true },
  { type: 'fixtures', iconSVG: icon('fixtures'), calendar: true, live: true },
  { type: 'results', iconSVG: icon('results'), calendar: true, live: true },
  { type: 'polaroidReel', iconSVG: icon('PolaroidSVG'), live: true },
  { type: 'squad', iconSVG: icon('SquadWalkOn_Icon'), event: true, team: true, new: true, live: true },
];

/** The icon of a kind for a club of this sport. */
export const templateIcon = ({ iconSVG, sportSpecificIconSVG }: VimblyTemplateType, sportCodeId: number) =>
  sportSpecificIconSVG?.[sportCodeId] ?? iconSVG;

/** A result after a match, a team sheet before it, and matches to come in between. */
export function typeOfTheDay(date: Date): VimblyPostType {
  const day = date.getDay();
  return day === 6 || day === 0 ? 'result' : day > 3 ? 'teamsheet' : 'fixtures';
}

/** What is offered to who starts from an event, from a team, from the club's calendar, or from a medium alone. */
export function offeredTemplates(from: {
  event?: unknown;
  team?: unknown;
  fromBrivel: boolean;
  /** The chosen medium shows a player walking on. */
  isWalkOn: boolean;
  isWide: boolean;
}): VimblyTemplateType[] {
  const place = from.event ? 'event' : from.team ? 'team' : from.fromBrivel ? 'calendar' : undefined;
  return VimblyTemplateTypes.filter((row) => {
    if (!row.live || (row.desktopOnly && !from.isWide)) return false;
    return !place || row[place] || (row.walkOn && from.isWalkOn);
  });
}
