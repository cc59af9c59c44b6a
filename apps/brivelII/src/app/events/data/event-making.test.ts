/*
 * Checks the rules for making, editing, saving, moving and listing events, mostly by calling plain
 * functions with small literal objects and comparing the results. One date service, set up again
 * before each test, turns local time texts into milliseconds and is passed to functions that
 * calculate with days or clock times. Many tests start from the same sample match and override a
 * few fields. Those on editing follow a chain: edits are compared with the stored event, merged
 * with a newer version, then turned into the fields to send or into changes for other events of a
 * batch.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, EventVenue } from '@common/wire/events';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, expect, it } from 'vitest';
import english from '../i18n/en.json';
import spanish from '../i18n/es.json';
import { competitionToSave, initialCompetition } from './competition-form';
import { dateTable } from './date-table';
import {
  changedSettings,
  changedVisibleFields,
  editsBesidesDay,
  editsForNewDay,
  editsForNewerVersion,
  editsForNewStart,
  firstMissingField,
  includeNewMembers,
  parseTimeOnDay,
  suggestedTime,
  withEdits,
  withoutRevertedEdits,
} from './event-edits';
import { roleOfUserType, roleOptions, userTypeFor } from './event-roles';
import { changeForOtherEvent, fieldsToSend } from './event-saving';
import { eventTable, invitedPeopleTable } from './event-tables';
import { answerDeadlineOf, deadlineInMs, withReminderDurations } from './lead-times';
import { blankEvent, nextSaturday } from './new-events';
import { notesAsMarkup, notesAsText } from './note-text';
import { productSentence } from './product-sentence';
import { movesToSeason } from './season-move';
import { venueSearchText } from './venue-address';

let dates: DateTimeService;
/**
 * Works only after `beforeEach` has set `dates`, so the `it.each` tables, which are built when the
 * module loads, hold time texts and the test bodies convert them.
 */
const at = (text: string) => dates.fromISO(text).toMillis();

beforeEach(() => {
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  dates = TestBed.inject(DateTimeService);
  // Fixes the zone in which `at` reads its texts. London changes its clocks between the March and
  // April days used below, so code that adds fixed numbers of milliseconds to cross that gap would
  // be an hour off.
  dates.setTimeZone('Europe/London');
});

it.each([
  ['a Saturday is today', '2026-06-13T15:00', '2026-06-13'],
  ['from a Sunday', '2026-06-14T15:00', '2026-06-20'],
  ['from a Friday', '2026-06-12T23:30', '2026-06-13'],
  ['over the end of summer time', '2026-10-25T12:00', '2026-10-31'],
])('suggests the coming Saturday for a new event: %s', (_, now, saturday) => {
  // The result is midnight at the start of the Saturday. In the last row the Sunday has 25 hours,
  // so adding six times 24 hours to its midnight would end at 23:00 on Friday.
  expect(nextSaturday(dates.fromISO(now))).toBe(at(`${saturday}T00:00`));
});

it('takes the person’s own settings for answers, but the club’s setting for check-in', () => {
  // `kestroFromEvent` is true here on purpose: the club has no settings of its own, and the
  // expected result is false, which shows that this one value isn't taken from the person.
  const liked = { Yes: { visible: false, push: true }, kestroFromEvent: true, availabilityDeadline: DAY_MS };
  const user = { brivelSettings: { responseOptions: { training: liked } } } as unknown as CurrentUser;
  const maker = { user, club: { clientSettings: {} } as ClubRecord, now: dates.getLocal() };
  const training = blankEvent('Training', 'Training', maker);
  expect(training.responseOptions).toEqual({ ...liked, kestroFromEvent: false });
  // The nested answer settings must be a copy. With a shared object, changing the new event would
  // also change the settings of the signed-in person.
  expect(training.responseOptions?.Yes).not.toBe(liked.Yes);
  // The person has settings for trainings only, so a match gets the default for "Maybe".
  expect(blankEvent('Fixture', '', maker).responseOptions?.Maybe).toEqual({ visible: false, push: true });
});

/**
 * A stored match on a day in winter time. `startDate` is the midnight of the day and `matchTime` a
 * full timestamp on it, while -1 marks a time or date that isn't set. Later fields win, so each
 * test overrides just what it is about.
 */
const match = (fields: Partial<EventFixture> = {}) =>
  ({
    eventFixtureId: 7,
    eventType: 'Fixture',
    title: 'vs Oxley',
    opponent: 'Oxley',
    startDate: at('2026-03-05T00:00'),
    matchTime: at('2026-03-05T14:00'),
    meetTime: -1,
    endDate: -1,
    contactLabelIds: [1],
    homeFixture: 'Home',
    locationAddress: null,
    imageUrl: null,
    competitionId: -1,
    homeScore: null,
    awayScore: null,
    deletedDate: -1,
    ...fields,
  }) as EventFixture;

it('keeps times on the day of the event', () => {
  const event = match();
  // Suggestions lie half an hour from the start: 14:00 gives 13:30 for meeting and 14:30 for the
  // end. Without a start time, the meeting time falls back to noon.
  expect(suggestedTime(event, 'meetTime', dates)).toBe(at('2026-03-05T13:30'));
  expect(suggestedTime(event, 'endDate', dates)).toBe(at('2026-03-05T14:30'));
  expect(suggestedTime(match({ matchTime: -1 }), 'meetTime', dates)).toBe(at('2026-03-05T12:00'));
  expect(parseTimeOnDay(event.startDate, '09:05', dates)).toBe(at('2026-03-05T09:05'));
  // A cleared input gives undefined, not midnight and not the -1 of an unset time.
  expect(parseTimeOnDay(event.startDate, '', dates)).toBeUndefined();
  // The clocks change between the two days.
  expect(editsForNewDay(event, at('2026-04-02T00:00'), dates)).toEqual({
    startDate: at('2026-04-02T00:00'),
    matchTime: at('2026-04-02T14:00'),
  });
});

it('shows what others change in an event while somebody edits it', () => {
  const edits = { kit: 'Red', responseOptions: { spaces: 20 } };
  const theirs = match({ opponent: 'Oxley United', responseOptions: { spaces: 0, limitManagers: true } });
  const shown = withEdits(theirs, edits);
  expect(shown).toMatchObject({ opponent: 'Oxley United', kit: 'Red' });
  // Settings are merged one by one. The edit replaces `spaces`, while `limitManagers`, which the
  // other person has just set, stays.
  expect(shown.responseOptions).toEqual({ spaces: 20, limitManagers: true });
  expect(changedVisibleFields(match(), theirs)).toEqual(['opponent', 'responseOptions']);
  // `spaces: 0` now equals the stored value, so it is no longer an edit. As nothing else is left
  // in `responseOptions`, the whole object goes, too.
  expect(withoutRevertedEdits(theirs, { ...edits, responseOptions: { spaces: 0 } })).toEqual({ kit: 'Red' });
});

it('keeps the settings, teams and tickets that two people change at the same time', () => {
  const publishOptions = { teamsheetVisible: false, availabilityVisible: false };
  const opened = match({ publishOptions, contactLabelIds: [1, 2, 3], stripeProductIds: [] });
  const mine = { ...opened, publishOptions: { ...publishOptions, teamsheetVisible: true } };
  const theirs = match({
    publishOptions: { ...publishOptions, availabilityVisible: true },
    contactLabelIds: [1, 2, 4],
    stripeProductIds: [8],
  });
  // `changedSettings` reduces the options to those that differ between the opened event and this
  // person's version. Sending all of `publishOptions` would put `availabilityVisible` back to
  // false and undo the other person's change.
  const edits = { ...changedSettings(opened, mine), contactLabelIds: [2, 3, 5], stripeProductIds: [9] };
  // Lists are merged by what each side added or removed since the event was opened. From [1, 2,
  // 3], one person removed 1 and added 5, the other removed 3 and added 4, which leaves [2, 4, 5].
  // Both added a product to an empty list, so both products stay.
  expect(withEdits(theirs, editsForNewerVersion(edits, opened, theirs))).toMatchObject({
    publishOptions: { teamsheetVisible: true, availabilityVisible: true },
    contactLabelIds: [2, 4, 5],
    stripeProductIds: [8, 9],
  });
});

it.each<[string, Partial<EventFixture>, string | undefined]>([
  ['a match without an opponent', { opponent: ' ' }, 'opponent'],
  ['a social to which nobody is invited', { eventType: 'Social', contactLabelIds: [] }, 'teams'],
  ['a ticket that was asked for and never chosen', { eventType: 'Social' }, 'price'],
  ['the ticket for a number of places', { eventType: 'Social', spacesAvailable: 40 }, 'price'],
  ['a match with a fee that depends on the player', {}, undefined],
])('names what an event still needs: %s', (_, fields, missing) => {
  // Only the first gap is named: the social without teams has no product either, but reports
  // "teams". Spaces don't count as an opponent. The last row shows that a match passes without a
  // product although the third argument is true, whereas a social then needs a price.
  expect(firstMissingField(match(fields), match(), true)).toBe(missing);
});

it('invites the new members together with the last section, unless they were removed', () => {
  const label = (contactLabelId: number, fields: Partial<ContactLabel>) =>
    ({ contactLabelId, deletedDate: -1, archiveSeasonId: 0, ...fields }) as ContactLabel;
  const labels = [
    label(1, { displayAddressBook: true }),
    label(2, { displayAddressBook: true }),
    label(3, { displayTeam: true }),
    label(4, { displayRegistration: true }),
  ];
  expect(includeNewMembers([1], [], labels)).toEqual([1]);
  // The second list is the earlier choice. Going from [1] to [1, 2] completes the address book
  // sections, and that step adds the registration label 4. Label 3 is a team and isn't needed for
  // it. In the next case 4 was in the earlier choice, so its absence means that somebody removed
  // it, and it isn't added again.
  expect(includeNewMembers([1, 2], [1], labels)).toEqual([1, 2, 4]);
  expect(includeNewMembers([1, 2], [1, 2, 4], labels)).toEqual([1, 2]);
});

it('needs no opponent for a match that only keeps a day free', () => {
  const kept = match({ opponent: '', title: 'Match' });
  // The second argument is the event before the edit. It has no opponent either, so changing the
  // kit doesn't suddenly require one. The unsaved match below, with id -1, must name its opponent.
  expect(firstMissingField({ ...kept, kit: 'Red' }, kept, false)).toBeUndefined();
  const made = match({ eventFixtureId: -1, opponent: '' });
  expect(firstMissingField(made, made, false)).toBe('opponent');
});

it('sends only the changed fields, in the server’s format', () => {
  const event = match({
    homeScore: 0,
    awayScore: { runs: 12 },
    imageUrl: '',
    eventUsersData: { data: [], lastUpdated: 1 },
    firstPromptDuration: 2 * DAY_MS,
    finalPromptDuration: 0,
  });
  // A score of 0 must arrive as "0" and not be dropped as empty. A score object becomes JSON text,
  // an empty image address becomes null, and `eventUsersData` is left out even though it was asked
  // for.
  expect(fieldsToSend(event, ['homeScore', 'awayScore', 'imageUrl', 'eventUsersData'])).toEqual({
    homeScore: '0',
    awayScore: '{"runs":12}',
    imageUrl: null,
  });
  // Reminders are kept as durations but sent as points in time, so a new day must send them again:
  // the first is two days before the new `startDate`, and a duration of 0 becomes null.
  const moved = { startDate: event.startDate, firstPrompt: event.startDate - 2 * DAY_MS, finalPrompt: null };
  expect(fieldsToSend(event, ['startDate'])).toEqual(moved);
});

it('keeps the length of an event that starts later, also over midnight', () => {
  const party = match({ startDate: at('2026-03-05T00:00'), matchTime: at('2026-03-05T20:00') });
  // The sample party starts at 20:00. An end before the start means the next morning, although it
  // is stored with the date of the event's own day. So 20:00 to 23:00 moved to 22:00 ends at 01:00
  // on 5 March, and 20:00 to 01:00, five hours, moved to 19:00 ends at 00:00 on 5 March.
  const ending = (end: string, start: string) =>
    editsForNewStart({ ...party, endDate: at(`2026-03-05T${end}`) }, at(`2026-03-05T${start}`), dates)
      .endDate;
  expect(ending('21:30', '22:00')).toBe(at('2026-03-05T23:30'));
  expect(ending('23:00', '22:00')).toBe(at('2026-03-05T01:00'));
  expect(ending('01:00', '19:00')).toBe(at('2026-03-05T00:00'));
});

it('applies a change to the other events of a batch, and keeps their own days and cancellations', () => {
  const edited = match({
    eventType: 'Training',
    matchTime: at('2026-03-05T18:30'),
    kit: 'Red',
    imageUrl: 'mine.png',
    responseOptions: { limitManagers: true, cancelledMessage: 'Frozen' },
  });
  // This event meets 20 minutes before its start. The change has to keep that gap, so a start at
  // 18:30 gives a meeting time of 18:10, on its own day in April.
  const other = match({
    eventFixtureId: 8,
    startDate: at('2026-04-02T00:00'),
    matchTime: at('2026-04-02T20:00'),
    meetTime: at('2026-04-02T19:40'),
    responseOptions: { cancelledById: 5, spaces: 12 },
  });
  const { matchTime, kit, opponent } = edited;
  const edits = { matchTime, kit, opponent, responseOptions: { limitManagers: true } };
  // The last argument is the edited event as it was stored before. `edited` also has an image and
  // a cancellation message, but they aren't in `edits`, so they don't reach the other event.
  const change = changeForOtherEvent(other, edited, edits, dates, match({ eventType: 'Training' }));
  // `before` holds the other event's settings from before the change. The new settings contain its
  // own `cancelledById` and `spaces` next to the edited value, because the field is sent as a
  // whole.
  expect(change).toEqual({
    eventFixtureId: 8,
    sendPrompts: false,
    before: { responseOptions: other.responseOptions },
    updateFields: {
      matchTime: at('2026-04-02T18:30'),
      // People can't meet after the start.
      meetTime: at('2026-04-02T18:10'),
      kit: 'Red',
      responseOptions: { limitManagers: true, cancelledById: 5, spaces: 12 },
    },
  });

  // Each match keeps its own team and opponent, and its title names the opponent.
  const derby = match({ eventType: 'Fixture', title: 'vs Oxley', opponent: 'Oxley', kit: 'Red' });
  const renamed = { title: 'vs Oxley', opponent: 'Oxley', contactLabelIds: [2], kit: 'Red' };
  // Team 2 differs from the other match's team 1 and is still left out. Without changed settings,
  // there is no `before`.
  expect(changeForOtherEvent(other, derby, renamed, dates, derby)).toEqual({
    eventFixtureId: 8,
    sendPrompts: false,
    updateFields: { kit: 'Red' },
  });
});

it.each([
  ['Home', { matchLocation: 'Pitch 3' }],
  ['Unknown', { matchLocation: 'Pitch 3' }],
  ['Away', {}],
] as const)(
  'applies a new home ground to another match of the season, played at: %s',
  (homeFixture, fields) => {
    const edits = { matchLocation: 'Pitch 3', kit: 'Red' };
    const other = match({ eventFixtureId: 8, homeFixture });
    // The edited match is at home, so its new ground suits other matches that are at home or whose
    // side is unknown. An away match keeps its place but still gets the kit.
    const { updateFields } = changeForOtherEvent(other, withEdits(match(), edits), edits, dates, match());
    expect(updateFields).toEqual({ kit: 'Red', ...fields });
  },
);

it.each([
  ['as long as before', '20:30', '21:00'],
  ['until another end', '21:00', '21:00'],
  ['until the same end', '20:00', '20:30'],
])('gives the other events of a batch the new start, too, if one now lasts %s', (_, end, theirs) => {
  const stored = match({
    eventType: 'Training',
    matchTime: at('2026-03-05T18:00'),
    endDate: at('2026-03-05T20:00'),
  });
  const other = match({
    eventFixtureId: 8,
    startDate: at('2026-04-02T00:00'),
    matchTime: at('2026-04-02T18:00'),
    endDate: at('2026-04-02T20:30'),
  });
  // Drops an end that equals the stored 20:00, so in the last row only the start counts as edited.
  const edits = withoutRevertedEdits(stored, {
    matchTime: at('2026-03-05T18:30'),
    endDate: at(`2026-03-05T${end}`),
  });
  // The stored event lasts two hours, the other one two and a half. If the edited event keeps its
  // length (18:30 to 20:30), the other keeps its own and ends at 21:00. If the length changes, the
  // other takes the new end, 21:00. If the end wasn't edited, the other's 20:30 stays.
  const { updateFields } = changeForOtherEvent(other, withEdits(stored, edits), edits, dates, stored);
  // Merges the update into the event first, since fields that don't change may be missing from
  // `updateFields`.
  expect({ ...other, ...updateFields }).toMatchObject({
    matchTime: at('2026-04-02T18:30'),
    endDate: at(`2026-04-02T${theirs}`),
  });
});

it('keeps the times of the other events when one is only moved to another day', () => {
  const stored = match({ eventType: 'Training' });
  const edits = { ...editsForNewDay(stored, at('2026-04-02T00:00'), dates), kit: 'Red' };
  // Moving the day also changes the timestamp in `matchTime`, but its clock time is still 14:00,
  // so it isn't a change for the other events. At 18:30 it is one and stays in the edits.
  expect(editsBesidesDay(stored, edits, dates)).toEqual({ kit: 'Red' });
  const matchTime = at('2026-04-02T18:30');
  expect(editsBesidesDay(stored, { ...edits, matchTime }, dates)).toEqual({ kit: 'Red', matchTime });
});

it('moves events to the new season only if it’s clear to which team', () => {
  const label = (contactLabelId: number, name: string, fields: object = {}) =>
    ({ contactLabelId, name, archiveSeasonId: 0, deletedDate: -1, ...fields }) as ContactLabel;
  const old = { archiveSeasonId: 4 };
  const labels = [
    label(1, 'U12', { ...old, newSeasonId: 11 }),
    label(2, 'U14', old),
    label(3, 'Vets', old),
    label(11, 'U12 A'),
    label(12, 'U14'),
    label(13, 'Vets'),
    label(14, 'Vets'),
  ];
  const event = (contactLabelIds: number[], fields: object = {}) => match({ contactLabelIds, ...fields });
  const start = at('2026-01-01T00:00');
  // Label 1 names its successor, 11, although the names differ. Label 2 has none, but exactly one
  // current label is also called "U14". "Vets" fits two labels and 99 is unknown, so those events
  // stay as they are, even if another of their teams could move. Events already in the new season,
  // deleted ones and those before `start` need no move.
  const moves = movesToSeason(
    [
      event([1]),
      event([2, 11]),
      event([3]),
      event([1, 99]),
      event([12]),
      event([1], { deletedDate: 5 }),
      event([1], { startDate: start - 1 }),
    ],
    labels,
    start,
  );
  expect(moves.map(({ contactLabelIds }) => contactLabelIds)).toEqual([[11], [12, 11]]);
});

it('describes what an event sells', () => {
  const product = (stripeProductId: number, title: string, fields: object = {}) =>
    ({
      stripeProductId,
      title,
      stripeProductTypeId: 1020,
      clubSeasonId: 2,
      cost: 5,
      currency: 'gbp',
      concessionaryProducts: [],
      ...fields,
    }) as unknown as Product;
  const products = [
    product(1, 'Adult Ticket', {
      concessionaryProducts: [
        { cost: 3, deletedTimestamp: -1 },
        { cost: 1, deletedTimestamp: 9 },
      ],
    }),
    product(2, 'U12 Match Fee', { clubSeasonId: 1 }),
  ];
  const seasons = [
    { clubSeasonId: 1, title: '2022/23', archived: 5 },
    { clubSeasonId: 2, title: '2023/24', archived: -1 },
  ] as ClubSeason[];
  const sentence = (stripeProductIds: number[], price?: (amount: number) => string) =>
    productSentence({ stripeProductIds, eventType: 'Social' }, products, {
      seasons,
      currentSeason: seasons[1],
      notFound: 'gone',
      formatPrice: price,
    });
  // The season is added only to the match fee, because it belongs to season 1 while the current
  // one is 2.
  expect(sentence([1, 2])).toBe('Adult Ticket, U12 Match Fee (2022/23)');
  // Prices appear only if a formatter is given. The concession at 3 follows the full price, and
  // the deleted one at 1 is left out.
  expect(sentence([1], (amount) => `£${amount}`)).toBe('Adult Ticket - £5, £3');
  expect([sentence([]), sentence([9])]).toEqual(['', 'gone']);
});

/** Finds the texts of the tables in one language. */
const tableText =
  ({ eventDownload }: { eventDownload: Record<string, Record<string, string>> }) =>
  (key: string) => {
    const [table = '', name = ''] = key.split('.');
    // A missing text gives back its key, so a gap in a language file shows up in the compared
    // cells.
    return eventDownload[table]?.[name] ?? key;
  };

it('writes the tables that managers download', () => {
  const text = tableText(english);
  const labels = new Map([1, 2, 3, 4, 5, 6].map((id) => [id, { name: `Under ${id}` } as ContactLabel]));
  const needs = {
    labels,
    competitions: new Map([[-1, { title: 'Friendly' }]]),
    format: (time: number, format: string) => dates.toFormat(time, format),
    score: () => '2 : 1',
    text,
  };
  const venue = { venueName: 'The Green', city: 'Tolver', postCode: 'SM1 2QX' } as EventVenue;
  const training = match({
    eventType: 'Training',
    title: 'Skills',
    matchTime: -1,
    contactLabelIds: [...labels.keys()],
  });
  const off = { cancelledDate: 5 };
  const { cells } = eventTable(
    [match({ locationAddress: venue }), training, match(off), { ...training, ...off }],
    needs,
  );
  expect(cells[0]).toEqual([
    '05/03/26',
    '14:00',
    'U1 vs Oxley',
    'Home',
    '2–1',
    'Fixture',
    'Friendly',
    'The Green, Tolver, SM1 2QX',
    'U1',
  ]);
  // Without a start time the cell says "TBC". A training has no home side and no result, but the
  // columns stay filled so that they line up with those of matches.
  expect(cells[1]?.slice(1, 5)).toEqual(['TBC', 'Skills', 'N/A', '']);
  // Names are shortened from "Under 1" to "U1", and after five teams only the number of the others
  // follows.
  expect(cells[1]?.at(-1)).toBe('U1, U2, U3, U4, U5 +1');
  // A cancellation takes the place of the result, also in a training, which has none.
  expect(cells.slice(2).map((row) => row[4])).toEqual(['Cancelled', 'Cancelled']);

  const contact = { userAccountId: 3, firstName: 'Jo', lastName: 'Li', address: {} } as never;
  // The team names arrive as markup, so tags must go and entities must be decoded before they
  // reach the download.
  const rows = [{ contact, eventUser: {} as EventUser, teams: 'Men&#39;s <b>1sts</b>' }];
  expect(invitedPeopleTable(rows, 'Training', true, text)).toEqual({
    header: ['Membership Id', 'Shirt No.', 'First Name', 'Last Name', 'Teams', 'Availability', 'Response'],
    cells: [[3, 'n/a', 'Jo', 'Li', "Men's 1sts", 'n/a', '']],
  });
  // For a match without answers only the four columns about the person remain.
  expect(invitedPeopleTable(rows, 'Fixture', false, text).header).toHaveLength(4);

  const spanishTable = eventTable([match(), training], { ...needs, text: tableText(spanish) });
  expect(spanishTable.header.slice(0, 4)).toEqual(['Fecha', 'Hora', 'Evento', 'Casa o fuera']);
  expect(spanishTable.cells.map((row) => row.slice(1, 6))).toEqual([
    ['14:00', 'U1 contra Oxley', 'Casa', '2–1', 'Partido'],
    ['Por confirmar', 'Skills', '–', '', 'Entrenamiento'],
  ]);
});

it('begins the weeks on Monday, and marks past days', () => {
  const [june] = dateTable(dates.fromISO('2026-06-13'), 1, dates.fromISO('2026-06-13T15:00'));
  // The table covers the whole month even though the given date is the 13th. Cells after the 30th
  // are empty and count as 0 here.
  expect(june?.weeks.map(({ days }) => days.map((cell) => cell?.date ?? 0).join())).toEqual([
    '1,2,3,4,5,6,7',
    '8,9,10,11,12,13,14',
    '15,16,17,18,19,20,21',
    '22,23,24,25,26,27,28',
    '29,30,0,0,0,0,0',
  ]);
  // It is 15:00 on the 13th. Today doesn't count as past although its midnight is over, so only
  // the 8th to the 12th are marked.
  expect(june?.weeks[1]?.days.map((cell) => cell?.previous)).toEqual([
    true,
    true,
    true,
    true,
    true,
    false,
    false,
  ]);
});

it('stores deadlines and reminders as durations before the start', () => {
  expect(answerDeadlineOf({ responseOptions: { availabilityDeadline: 2 * DAY_MS } })).toEqual({
    count: 2,
    unit: DAY_MS,
  });
  // One and a half days can't be shown as whole days, so the deadline is given as 36 hours.
  expect(answerDeadlineOf({ responseOptions: { availabilityDeadline: 1.5 * DAY_MS } })).toMatchObject({
    count: 36,
  });
  expect(answerDeadlineOf({ responseOptions: { availabilityDeadline: -1 } })).toBeUndefined();
  // A count of 0 means no deadline and gives undefined, just as -1 does when reading.
  expect([deadlineInMs({ count: 2, unit: DAY_MS }), deadlineInMs({ count: 0, unit: DAY_MS })]).toEqual([
    2 * DAY_MS,
    undefined,
  ]);
  const event = match();
  // The opposite direction of saving: points in time become durations before `startDate`, and the
  // unset -1 becomes 0.
  const reminded = withReminderDurations({
    ...event,
    firstPrompt: event.startDate - DAY_MS,
    finalPrompt: -1,
  });
  expect(reminded).toMatchObject({ firstPromptDuration: DAY_MS, finalPromptDuration: 0 });
});

it('reads a role in an event and the right to manage it from one word', () => {
  const [captain] = roleOptions;
  expect(userTypeFor(captain!, true)).toBe('captainManager');
  // The combined word must be split again without losing the role: a captain who manages is still
  // a player.
  expect(roleOfUserType('captainManager')).toMatchObject({ name: 'captain', manager: true, player: true });
  expect(roleOfUserType('manager')).toMatchObject({ name: 'manager', manager: true });
  expect(roleOfUserType('coach')).toMatchObject({ name: 'coach', manager: false });
  expect(roleOfUserType('')).toBeUndefined();
});

it('converts notes from plain text to markup and back', () => {
  expect(notesAsText('<p>Park &amp; ride</p><p>Gate 2<br>left</p>')).toBe('Park & ride\nGate 2\nleft');
  // The markup has to escape the typed "<" signs. Otherwise, reading it back would remove "<b>" as
  // a tag and lose part of the note.
  expect(notesAsText(notesAsMarkup('1 < 2\n<b>no</b>'))).toBe('1 < 2\n<b>no</b>');
});

it.each([
  ['England', ' SM1 2QX ', '', 'SM1 2QX,England'],
  ['Ireland', 'D01', 'The Green', 'The Green,1 Lane,,Dublin,,D01,Ireland'],
  ['Ireland', 'D01', '', undefined],
  ['England', ' ', 'The Green', undefined],
])('searches for a venue in %s by "%s"', (country, postCode, venueName, text) => {
  const venue = { country, postCode, venueName, address1: '1 Lane', address2: '', city: 'Dublin', state: '' };
  // In England a trimmed postcode and the country are enough, and a blank postcode gives no search
  // even with a name. The Irish venue is searched by its full address, where empty parts keep
  // their commas, and only if the second argument is true.
  expect(venueSearchText(venue as EventVenue, !!venueName)).toBe(text);
});

it('stores only web addresses with a competition', () => {
  const cup = initialCompetition(false, {
    srcData: { competitionName: 'Shield', leagueId: 9, compType: 'Cup' },
  });
  // The source's numeric id becomes text, and its name becomes the title.
  expect(cup).toMatchObject({ title: 'Shield', competitionData: { leagueId: '9', compType: 'Cup' } });
  const cleaned = (website: string, flId: string | null) =>
    competitionToSave({ ...cup, website, competitionData: { flId, compType: '' } }, 5);
  expect(cleaned('www.example.com', null)).toMatchObject({
    website: 'https://www.example.com',
    contactLabelIds: [5],
  });
  expect(cleaned('javascript:alert(1)', 'data:text')).toMatchObject({
    website: '',
    competitionData: { flId: '' },
  });
  // A plain id passes unchanged, and an empty type becomes "League".
  expect(cleaned('', '1234').competitionData).toEqual({ flId: '1234', compType: 'League' });
});
