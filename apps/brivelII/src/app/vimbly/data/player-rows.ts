import { initials } from '@app/shared/data/person';
import type { VimblyFormat, VimblyPlayersData, VimblyTeamsheetPerson } from '@common/wire/vimbly';

/** A part of a template for the render service: a text, a picture, a video or a group of them. */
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
  captainLetter: string;
  /** Returns the modifications for a person's picture or video, and its position in the frame. */
  describePhoto: (person: VimblyTeamsheetPerson) => Record<string, unknown> | undefined;
}

/** Stored as the position of staff whose role isn't shown on the design. */
const HIDDEN_POSITION = '!hidden';
/** The distance between two rows of players, in percent. */
const ROW_DISTANCE = 6.2;
const WHITE = 'rgba(255,255,255,1)';

/** Marks a text to be drawn in light letters. */
const lightText = (text: string) => (text ? `[weight 300]${text}[/weight]` : '');

/** For example "[weight 300]Noor[/weight] Haddad (C)" */
export function formatName(
  person: Pick<VimblyTeamsheetPerson, 'firstName' | 'lastName' | 'isCaptain' | 'afters'>,
  settings: Settings,
  captainLetter: string,
): string {
  const { highlightSurname } = settings;
  const { firstName, lastName } = shortenName(person, settings);
  const isFirstNameLight = settings.nameFormat === 'fullNames' && highlightSurname && !!person.lastName;
  const captainMark = person.isCaptain ? `(${captainLetter})` : '';
  const { afters = '' } = person;
  const separator = captainMark && afters ? ' ' : '';
  const formattedFirstName = isFirstNameLight ? lightText(firstName) : firstName;
  const additions = highlightSurname
    ? `${lightText(captainMark)}${separator}${lightText(afters)}`
    : `${captainMark}${separator}${afters}`;
  return `${formattedFirstName} ${lastName} ${additions}`;
}

/** Leaves out one part of the name, or replaces it with its initials. People with only one name keep it. */
function shortenName(
  { firstName, lastName }: Pick<VimblyTeamsheetPerson, 'firstName' | 'lastName'>,
  { nameFormat, showInitials }: Settings,
): { firstName: string; lastName: string } {
  if (nameFormat === 'fullNames' || !firstName || !lastName) return { firstName, lastName };
  const shorten = (name: string) => (showInitials ? initials(name) : '');
  return nameFormat === 'forenames'
    ? { firstName, lastName: shorten(lastName) }
    : { firstName: shorten(firstName), lastName };
}

/** The text beside a person's name: the number on their shirt, or their position. A space keeps the column empty. */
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
  return people.map((person, index) => {
    const elements = [createPlayerNumber(person, index, style), createPlayerName(person, index, style)];
    if (person.tagLine) {
      elements.push(createText(`PlayerNote${index}`, 4, person.tagLine));
    }
    return {
      ...createComposition(`PlayerRow${index}`, index + 1),
      x: 0,
      y: ROW_DISTANCE * index,
      height: '5.5944%',
      x_anchor: '0%',
      y_anchor: '0%',
      elements: [...elements, ...createPhoto(index, style.describePhoto(person))],
    };
  });
}

function createPlayerNumber(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format }: RowStyle,
): RenderElement {
  const isPost = format === 'Post';
  const numberOrRole = formatNumberOrRole({ ...person, isStaff: false }, settings.displayCol);
  return {
    ...createText(`PlayerNumber${index}`, 1, numberOrRole),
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
  };
}

function createPlayerName(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format, captainLetter }: RowStyle,
): RenderElement {
  const isPost = format === 'Post';
  return {
    ...createText(`PlayerName${index}`, 2, formatName(person, settings, captainLetter)),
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
  };
}

/** Creates a row for each substitute or member of staff. */
export function staffRows(people: readonly VimblyTeamsheetPerson[], style: RowStyle): RenderElement[] {
  return people.map((person, index) => {
    const position = style.format === 'Post' ? { y: 28.5 * index - 100 } : { y: 50 * index, y_anchor: '0%' };
    return {
      ...createComposition(`PlayerRow${index}`, index + 1),
      ...position,
      elements: [
        createStaffName(person, index, style),
        createStaffRole(person, index, style),
        ...createPhoto(index, style.describePhoto(person)),
      ],
    };
  });
}

function createStaffName(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format, captainLetter }: RowStyle,
): RenderElement {
  const hasNoNumbers = settings.displayCol === 'blank';
  const layout =
    format === 'Post'
      ? { x: hasNoNumbers && !person.isStaff ? -26 : 0, font_size: 24 }
      : { x: hasNoNumbers ? 0 : 39.6039, width: '105.7479%', height: '21.8047%' };
  return {
    ...createText(`PlayerName${index}`, 1, formatName(person, settings, captainLetter)),
    id: '900a7666-5f35-4a9a-b5db-b61c72d702ed',
    y: 0,
    x_anchor: '0%',
    y_anchor: '0%',
    y_alignment: '100%',
    ...layout,
    font_family: 'Roboto Condensed',
    font_weight: '300',
    text_transform: 'uppercase',
  };
}

function createStaffRole(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format }: RowStyle,
): RenderElement {
  const layout =
    format === 'Post'
      ? { x: -8, y: 4.0001, font_size: 19 }
      : { x: 30.9791, y: 9.4913, width: '7.3769%', height: '15.3662%', y_alignment: '100%' };
  return {
    ...createText(`PlayerNumber${index}`, 2, formatNumberOrRole(person, settings.displayCol)),
    id: '019b181d-9737-45c9-927a-164d918cfa0b',
    x_anchor: '100%',
    y_anchor: '0%',
    x_alignment: '100%',
    ...layout,
    font_family: 'Roboto Condensed',
    font_weight: '300',
  };
}

/** Creates a group of elements. Those of a higher track are drawn above the others. */
export function createComposition(name: string, track: number, elements?: RenderElement[]): RenderElement {
  const composition: RenderElement = {
    id: crypto.randomUUID(),
    name,
    type: 'composition',
    track,
    time: '0 s',
  };
  if (elements) {
    composition.elements = elements;
  }
  return composition;
}

export function createText(name: string, track: number, text: string): RenderElement {
  return { id: crypto.randomUUID(), name, type: 'text', track, time: '0 s', fill_color: WHITE, text };
}

function createPhoto(index: number, modifications?: Record<string, unknown>): RenderElement[] {
  if (!modifications) return [];
  const name = `PlayerPhoto${index}`;
  return [{ id: crypto.randomUUID(), name, type: 'image', track: 3, time: '0 s', ...modifications }];
}
