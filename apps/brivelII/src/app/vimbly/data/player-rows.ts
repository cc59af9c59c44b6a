import { initials } from '@app/shared/data/person';
import type { VimblyFormat, VimblyPlayersData, VimblyTeamsheetPerson } from '@common/wire/vimbly';

/** A part of a template: a text, a picture, a video or a group of them. */
export interface RenderElement {
  id: string;
  name: string;
  type: 'composition' | 'text' | 'image' | 'video';
  track: number;
  time: string;
  elements?: RenderElement[];
  [property: string]: unknown;
}

type Settings = Pick<VimblyPlayersData, 'displayCol' | 'nameFormat' | 'highlightSurname' | 'showInitials'>;

export interface RowStyle {
  settings: Settings;
  format: VimblyFormat;
  /** The letter that marks the captain. */
  captain: string;
  /** The modifications for a person's picture or video, and its position in the frame. */
  photo: (person: VimblyTeamsheetPerson) => Record<string, unknown> | undefined;
}

const HIDDEN_POSITION = '!hidden';
/** The distance between two rows of players, in percent. */
const ROW_DISTANCE = 6.2;
const WHITE = 'rgba(255,255,255,1)';

const lightText = (text: string, isLight?: boolean) =>
  text && isLight ? `[weight 300]${text}[/weight]` : text;

/** For example "[weight 300]Noor[/weight] Haddad (C)" */
export function formatName(
  person: Pick<VimblyTeamsheetPerson, 'firstName' | 'lastName' | 'isCaptain' | 'afters'>,
  { nameFormat, highlightSurname, showInitials }: Settings,
  captain: string,
): string {
  const { firstName, lastName, isCaptain, afters = '' } = person;
  const isForenames = nameFormat === 'forenames';
  // People with only one name are always shown with it.
  const isWhole = nameFormat === 'fullNames' || !firstName || !lastName;
  const short = (name: string) => (showInitials ? initials(name) : '');
  const first = isWhole || isForenames ? firstName : short(firstName);
  const last = isForenames && !isWhole ? short(lastName) : lastName;
  const mark = isCaptain ? lightText(`(${captain})`, highlightSurname) : '';
  const between = mark && afters ? ' ' : '';
  const isLight = nameFormat === 'fullNames' && highlightSurname && !!lastName;
  return `${lightText(first, isLight)} ${last} ${mark}${between}${lightText(afters, highlightSurname)}`;
}

export function formatNumberOrRole(
  { shirtNumber, position, isStaff }: VimblyTeamsheetPerson,
  displayCol: Settings['displayCol'],
): string {
  const role = position && position !== HIDDEN_POSITION ? position.toUpperCase() : ' ';
  if (isStaff && role !== ' ') return role;
  if (displayCol === 'blank') return ' ';
  return displayCol === 'shirtNo' ? shirtNumber || ' ' : role;
}

/** Creates a row for each player. */
export function playerRows(people: readonly VimblyTeamsheetPerson[], style: RowStyle): RenderElement[] {
  const { settings, format, captain } = style;
  const isPost = format === 'Post';
  return people.map((person, index) => ({
    ...createComposition(`PlayerRow${index}`, index + 1),
    x: 0,
    y: ROW_DISTANCE * index,
    height: '5.5944%',
    x_anchor: '0%',
    y_anchor: '0%',
    elements: [
      {
        ...text(
          `PlayerNumber${index}`,
          1,
          formatNumberOrRole({ ...person, isStaff: false }, settings.displayCol),
        ),
        dynamic: true,
        x: 0,
        y: isPost ? '9' : '24',
        width: '6.7208%',
        height: isPost ? '82.0315%' : '46.7045%',
        x_anchor: '0%',
        y_anchor: '0%',
        x_alignment: '100%',
        y_alignment: '100%',
        font_family: 'Roboto Condensed',
        font_weight: '300',
        font_size: '2.5925 vmin',
        line_height: '100%',
      },
      {
        ...text(`PlayerName${index}`, 2, formatName(person, settings, captain)),
        dynamic: true,
        x: settings.displayCol === 'blank' ? '10' : 59.8881,
        y: isPost ? -10 : -11,
        width: isPost ? '89.7121%' : '128.5514%',
        height: isPost ? '100%' : '156.576%',
        x_anchor: '0%',
        y_anchor: '0%',
        font_family: 'Saira Extra Condensed',
        font_weight: '600',
        font_size: isPost ? '3.7036 vmin' : '5 vmin',
        line_height: '100%',
        text_transform: 'uppercase',
      },
      ...(person.tagLine ? [text(`PlayerNote${index}`, 4, person.tagLine)] : []),
      ...createPhoto(index, style.photo(person)),
    ],
  }));
}

/** Creates a row for each substitute or member of staff. */
export function staffRows(people: readonly VimblyTeamsheetPerson[], style: RowStyle): RenderElement[] {
  const { settings, format, captain } = style;
  const isPost = format === 'Post';
  const isBlank = settings.displayCol === 'blank';
  return people.map((person, index) => ({
    ...createComposition(`PlayerRow${index}`, index + 1),
    ...(isPost ? { y: 28.5 * index - 100 } : { y: 50 * index, y_anchor: '0%' }),
    elements: [
      {
        ...text(`PlayerName${index}`, 1, formatName(person, settings, captain)),
        id: '900a7666-5f35-4a9a-b5db-b61c72d702ed',
        y: 0,
        x_anchor: '0%',
        y_anchor: '0%',
        y_alignment: '100%',
        x: isPost ? (isBlank && !person.isStaff ? -26 : 0) : isBlank ? 0 : 39.6039,
        ...(isPost ? { font_size: 24 } : { width: '105.7479%', height: '21.8047%' }),
        font_family: 'Roboto Condensed',
        font_weight: '300',
        text_transform: 'uppercase',
      },
      {
        ...text(`PlayerNumber${index}`, 2, formatNumberOrRole(person, settings.displayCol)),
        id: '019b181d-9737-45c9-927a-164d918cfa0b',
        x_anchor: '100%',
        y_anchor: '0%',
        x_alignment: '100%',
        ...(isPost
          ? { x: -8, y: 4.0001, font_size: 19 }
          : { x: 30.9791, y: 9.4913, width: '7.3769%', height: '15.3662%', y_alignment: '100%' }),
        font_family: 'Roboto Condensed',
        font_weight: '300',
      },
      ...createPhoto(index, style.photo(person)),
    ],
  }));
}

export function createComposition(name: string, track: number, elements?: RenderElement[]): RenderElement {
  return {
    id: crypto.randomUUID(),
    name,
    type: 'composition',
    track,
    time: '0 s',
    ...(elements && { elements }),
  };
}

export function text(name: string, track: number, words: string): RenderElement {
  return { id: crypto.randomUUID(), name, type: 'text', track, time: '0 s', fill_color: WHITE, text: words };
}

function createPhoto(index: number, medium?: Record<string, unknown>): RenderElement[] {
  if (!medium) return [];
  const name = `PlayerPhoto${index}`;
  return [{ id: crypto.randomUUID(), name, type: 'image', track: 3, time: '0 s', ...medium }];
}
