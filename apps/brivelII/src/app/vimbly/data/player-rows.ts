/*
 * Turns people into nested elements for the render service, with one composition per person.
 * Players and staff have separate row builders, but both take the same `RowStyle` and get their
 * texts from `formatName` and `formatNumberOrRole`. Each element starts with the defaults of
 * `createText` or `createComposition`, and the constants for its style and layout are spread over
 * them, so the later value wins. The format selects the layout: "Post" has its own, and everything
 * else uses the one for reels.
 */
import { initials } from '@app/shared/data/person';
import type { VimblyFormat, VimblyPlayersData, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { HIDDEN_POSITION } from './teamsheet-names';

/** A part of a template for the render service: a text, a picture, a video or a group of them. */
export interface RenderElement {
  id: string;
  name: string;
  type: 'composition' | 'text' | 'image' | 'video';
  track: number;
  time: string;
  elements?: RenderElement[];
  /**
   * Holds the properties for drawing, such as `x` or `font_size`. They aren't checked by the
   * compiler, so a misspelt one goes unnoticed here.
   */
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

/** The text of an empty column. Without a space, the column would lose its place. */
const EMPTY_COLUMN = ' ';
/** The distance between two rows of players, in percent. */
const ROW_DISTANCE = 6.2;
const WHITE = 'rgba(255,255,255,1)';

/** Marks a text to be drawn in light letters. */
export const lightText = (text: string) => (text ? `[weight 300]${text}[/weight]` : '');

/** A name with its formatting for the render service, for example "[weight 300]Noor[/weight] Haddad (C)". */
export function formatName(
  person: Pick<VimblyTeamsheetPerson, 'firstName' | 'lastName' | 'isCaptain' | 'afters'>,
  settings: Settings,
  captainLetter: string,
): string {
  const { highlightSurname } = settings;
  const { firstName, lastName } = shortenName(person, settings);
  // Looks at the person's original surname, not the shortened one. Somebody with just a first name
  // keeps it in normal weight, because that name stands in for the surname.
  const isFirstNameLight = settings.nameFormat === 'fullNames' && highlightSurname && !!person.lastName;
  const captainMark = person.isCaptain ? `(${captainLetter})` : '';
  // Empty additions are dropped, so that they neither add spaces nor end up as empty markup.
  const additions = [captainMark, person.afters ?? ''].filter(Boolean);
  const formattedFirstName = isFirstNameLight ? lightText(firstName) : firstName;
  const formattedAdditions = highlightSurname ? additions.map(lightText) : additions;
  // Both spaces are written even if a part is empty: "Haddad" alone becomes " Haddad ". Code that
  // compares names has to trim them first.
  return `${formattedFirstName} ${lastName} ${formattedAdditions.join(' ')}`;
}

/** Leaves out one part of the name, or replaces it with its initials. People with only one name keep it. */
function shortenName(
  { firstName, lastName }: Pick<VimblyTeamsheetPerson, 'firstName' | 'lastName'>,
  { nameFormat, showInitials }: Settings,
): { firstName: string; lastName: string } {
  // Without this check, somebody with one name could end up with no name at all, for example if
  // only the first name is filled in and the format is "surnames".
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
  // A missing position is treated like a hidden one: both become the space of an empty column.
  const role = position && position !== HIDDEN_POSITION ? position.toUpperCase() : EMPTY_COLUMN;
  // A visible staff role comes before the column setting, so a coach is shown as "COACH" even if
  // the column is for shirt numbers or blank. Staff with a hidden position follow the setting like
  // everybody else.
  if (isStaff && role !== EMPTY_COLUMN) return role;
  if (displayCol === 'blank') return EMPTY_COLUMN;
  // An empty shirt number also becomes a space, because `||` replaces empty strings as well as
  // missing values.
  return displayCol === 'shirtNo' ? shirtNumber || EMPTY_COLUMN : role;
}

/**
 * Creates a row for each player, in the order of the list. The index determines the element names,
 * the track and the height: the third person gets "PlayerRow2", track 3 and a `y` of 12.4.
 */
export function playerRows(people: readonly VimblyTeamsheetPerson[], style: RowStyle): RenderElement[] {
  return people.map((person, index) => {
    // The tracks in a row are 1 for the number, 2 for the name, 3 for the photo and 4 for the
    // note. They decide what is drawn on top, so the photo can be appended last and still lie
    // below the note.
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

const playerNumberStyle = {
  dynamic: true,
  x: 0,
  width: '6.7208%',
  x_anchor: '0%',
  y_anchor: '0%',
  x_alignment: '100%',
  y_alignment: '100%',
  font_family: 'Roboto Condensed',
  font_weight: '300',
  font_size: '2.5925 vmin',
  line_height: '100%',
};
const playerNumberLayout = {
  post: { y: '9', height: '82.0315%' },
  reel: { y: '24', height: '46.7045%' },
};

function createPlayerNumber(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format }: RowStyle,
): RenderElement {
  // Clearing `isStaff` makes the column setting apply to everybody in this list. Otherwise, a
  // staff role would appear between the shirt numbers.
  const numberOrRole = formatNumberOrRole({ ...person, isStaff: false }, settings.displayCol);
  return {
    ...createText(`PlayerNumber${index}`, 1, numberOrRole),
    ...playerNumberStyle,
    ...playerNumberLayout[format === 'Post' ? 'post' : 'reel'],
  };
}

const playerNameStyle = {
  dynamic: true,
  x_anchor: '0%',
  y_anchor: '0%',
  font_family: 'Saira Extra Condensed',
  font_weight: '600',
  line_height: '100%',
  text_transform: 'uppercase',
};
const playerNameLayout = {
  post: { y: -10, width: '89.7121%', height: '100%', font_size: '3.7036 vmin' },
  reel: { y: -11, width: '128.5514%', height: '156.576%', font_size: '5 vmin' },
};

function createPlayerName(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format, captainLetter }: RowStyle,
): RenderElement {
  // If the number column is blank, the name moves left into the free space.
  const hasNumbers = settings.displayCol !== 'blank';
  const xBesideNumber = 59.8881;
  const xWithoutNumber = '10';
  return {
    ...createText(`PlayerName${index}`, 2, formatName(person, settings, captainLetter)),
    ...playerNameStyle,
    ...playerNameLayout[format === 'Post' ? 'post' : 'reel'],
    x: hasNumbers ? xBesideNumber : xWithoutNumber,
  };
}

/** Creates a row for each substitute or member of staff. */
export function staffRows(people: readonly VimblyTeamsheetPerson[], style: RowStyle): RenderElement[] {
  return people.map((person, index) => ({
    ...createComposition(`PlayerRow${index}`, index + 1),
    ...positionOfStaffRow(index, style.format),
    elements: [
      createStaffName(person, index, style),
      createStaffRole(person, index, style),
      ...createPhoto(index, style.describePhoto(person)),
    ],
  }));
}

/**
 * Staff rows in a post start at -100 and are 28.5 apart, so the first three are at -100, -71.5 and
 * -43. In a reel they start at 0 and are 50 apart, measured from their top edge.
 */
function positionOfStaffRow(index: number, format: VimblyFormat): { y: number; y_anchor?: string } {
  const rowDistance = format === 'Post' ? 28.5 : 50;
  const distanceFromFirstRow = rowDistance * index;
  return format === 'Post' ? { y: distanceFromFirstRow - 100 } : { y: distanceFromFirstRow, y_anchor: '0%' };
}

const staffNameStyle = {
  id: '900a7666-5f35-4a9a-b5db-b61c72d702ed',
  y: 0,
  x_anchor: '0%',
  y_anchor: '0%',
  y_alignment: '100%',
  font_family: 'Roboto Condensed',
  font_weight: '300',
  text_transform: 'uppercase',
};
const staffNameSize = {
  post: { font_size: 24 },
  reel: { width: '105.7479%', height: '21.8047%' },
};

function createStaffName(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format, captainLetter }: RowStyle,
): RenderElement {
  const hasNumbers = settings.displayCol !== 'blank';
  // Staff stay at 0 even if numbers are blank, because their role can still be shown. Other people
  // have nothing beside their name then, so it moves to -26.
  const xInPost = hasNumbers || person.isStaff ? 0 : -26;
  const xInReel = hasNumbers ? 39.6039 : 0;
  return {
    ...createText(`PlayerName${index}`, 1, formatName(person, settings, captainLetter)),
    ...staffNameStyle,
    ...staffNameSize[format === 'Post' ? 'post' : 'reel'],
    x: format === 'Post' ? xInPost : xInReel,
  };
}

const staffRoleStyle = {
  id: '019b181d-9737-45c9-927a-164d918cfa0b',
  x_anchor: '100%',
  y_anchor: '0%',
  x_alignment: '100%',
  font_family: 'Roboto Condensed',
  font_weight: '300',
};
const staffRoleLayout = {
  post: { x: -8, y: 4.0001, font_size: 19 },
  reel: { x: 30.9791, y: 9.4913, width: '7.3769%', height: '15.3662%', y_alignment: '100%' },
};

function createStaffRole(
  person: VimblyTeamsheetPerson,
  index: number,
  { settings, format }: RowStyle,
): RenderElement {
  // The person is passed on unchanged, unlike in `createPlayerNumber`, so that staff keep their
  // role whatever the column setting is.
  return {
    ...createText(`PlayerNumber${index}`, 2, formatNumberOrRole(person, settings.displayCol)),
    ...staffRoleStyle,
    ...staffRoleLayout[format === 'Post' ? 'post' : 'reel'],
  };
}

/** Creates a group of elements. Elements with a higher `track` are drawn above those with a lower one. */
export function createComposition(name: string, track: number, elements?: RenderElement[]): RenderElement {
  const composition: RenderElement = {
    id: crypto.randomUUID(),
    name,
    type: 'composition',
    track,
    time: '0 s',
  };
  // The row builders omit `elements` here and add their own when they spread the composition.
  if (elements) {
    composition.elements = elements;
  }
  return composition;
}

/**
 * Creates a white text without a font or position, which callers spread over the result.
 */
export function createText(name: string, track: number, text: string): RenderElement {
  return { id: crypto.randomUUID(), name, type: 'text', track, time: '0 s', fill_color: WHITE, text };
}

/**
 * Returns a list, so that callers can spread it and a person without a photo adds nothing. The
 * modifications come last and can therefore replace the defaults, including the type "image".
 */
function createPhoto(index: number, modifications?: Record<string, unknown>): RenderElement[] {
  if (!modifications) return [];
  const name = `PlayerPhoto${index}`;
  return [{ id: crypto.randomUUID(), name, type: 'image', track: 3, time: '0 s', ...modifications }];
}
