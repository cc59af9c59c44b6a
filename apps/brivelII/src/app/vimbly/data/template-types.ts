import { CRICKET } from '@common/sports';
import type { VimblyPostType } from '@common/wire/vimbly';

export interface VimblyTemplateType {
  type: VimblyPostType;
  iconSVG: string;
  /** Icons that replace the default one for certain sports. */
  sportSpecificIconSVG?: Partial<Record<number, string>>;
  /** True if this type is available. */
  live: boolean;
  new?: boolean;
  /** Where this type is offered: for an event, for a team, in the club's calendar, and for a walk-on video. */
  event?: boolean;
  team?: boolean;
  calendar?: boolean;
  walkOn?: boolean;
  desktopOnly?: boolean;
}

const iconUrl = (name: string) => `/assets/vimbly/templateIcons/${name}.svg`;

/** The types of posts that people can create, in the order in which they are shown. */
export const VimblyTemplateTypes: readonly VimblyTemplateType[] = [
  { type: 'teamsheet', iconSVG: iconUrl('teamsheet'), event: true, walkOn: false, live: true },
  {
    type: 'result',
    iconSVG: iconUrl('result'),
    sportSpecificIconSVG: { [CRICKET]: iconUrl('cricketResult') },
    event: true,
    walkOn: false,
    live: true,
  },
  { type: 'profile', iconSVG: iconUrl('playerProfile'), walkOn: true, live: true },
  { type: 'fixtures', iconSVG: iconUrl('fixtures'), calendar: true, live: true },
  { type: 'results', iconSVG: iconUrl('results'), calendar: true, live: true },
  { type: 'polaroidReel', iconSVG: iconUrl('PolaroidSVG'), live: true },
  { type: 'squad', iconSVG: iconUrl('SquadWalkOn_Icon'), event: true, team: true, new: true, live: true },
];

/** The icon of a type for the club's sport. */
export const templateIcon = ({ iconSVG, sportSpecificIconSVG }: VimblyTemplateType, sportCodeId: number) =>
  sportSpecificIconSVG?.[sportCodeId] ?? iconSVG;

/** Suggests a type for the day of the week: results at the weekend, team sheets before it, and fixtures otherwise. */
export function suggestTypeForDay(date: Date): VimblyPostType {
  const [sunday, wednesday, saturday] = [0, 3, 6];
  const day = date.getDay();
  if (day === saturday || day === sunday) return 'result';
  return day > wednesday ? 'teamsheet' : 'fixtures';
}

/** The types that fit the starting point: an event, a team, the club's calendar, or only a picture or video. */
export function availableTemplates(start: {
  event?: unknown;
  team?: unknown;
  fromBrivel: boolean;
  /** True if the chosen video was made with the walk-on camera: it shows a player who walks into the picture. */
  isWalkOn: boolean;
  isWide: boolean;
}): VimblyTemplateType[] {
  const shownTemplates = VimblyTemplateTypes.filter(
    ({ live, desktopOnly }) => live && (!desktopOnly || start.isWide),
  );
  return shownTemplates.filter((template) => {
    if (start.isWalkOn && template.walkOn) return true;
    if (start.event) return template.event;
    if (start.team) return template.team;
    return !start.fromBrivel || template.calendar;
  });
}
