/*
 * Checks the sentences that `sentenceOf()` builds from notifications, and the helpers that list
 * people and fill in names. `about()` wraps the fields of each case in a notification about Ann
 * Lee and words it with one shared `wording`. The formatters there return fixed texts, so dates
 * and amounts don't depend on the machine. Keys are looked up in the real English texts, so
 * removing a text that is still needed makes a test fail.
 */
import { buildFakeNotification } from '@app/home/data/notification-list';
import type { Notification } from '@common/wire/newsfeed';
import type { VimblyPost } from '@common/wire/vimbly';
import { expect, it } from 'vitest';
import en from '../i18n/en.json';
import { joinNames, messageMerge, peopleText, sentenceOf, type Wording } from './notification-sentence';

/**
 * Follows the key's parts down through the nested texts. A missing part gives undefined, and a key
 * that stops at a group of texts gives an object, so both count as having no text.
 */
const has = (key: string) =>
  typeof key
    .split('.')
    .reduce<unknown>((at, part) => (at as Record<string, unknown> | undefined)?.[part], en) === 'string';
const wording: Wording = {
  labels: [{ contactLabelId: 5, name: 'Otters' }],
  club: { title: 'Saltmarsh', currency: 'GBP' },
  formatMoney: (amount, currency) => `${currency} ${amount}`,
  // Ignores the event, so the old and the new date of a moved event read the same in these tests.
  formatDate: () => ' on Mar 3rd',
  othersText: (count) => `${count} others`,
  moreText: (count) => ` and ${count} more`,
  joinNames: (names) => joinNames(names, 'en-GB'),
  hasText: has,
};
/**
 * The fields are spread last, so a case can replace any default, such as the people or the content
 * type.
 */
const about = (name: string, fields: Partial<Notification>) =>
  sentenceOf(
    buildFakeNotification({
      interactionNotificationId: 1,
      dravoVoucher: null,
      contentType: 'Something',
      interactionType: { id: 1, name },
      interactionUsers: [{ userAccount: { firstName: 'Ann', fullName: 'Ann Lee' } }],
      ...fields,
    }),
    wording,
  );

it('has a sentence for everything that can happen to an event', () => {
  const names =
    'responded cancelled dropped selected reported posted edited firstPrompt finalPrompt firstPromptManager finalPromptManager';
  for (const eventType of ['Fixture', 'Training', 'Social'] as const) {
    // Only matches have a text that asks for the result, so the other types aren't tested with it.
    const ofMatch = eventType === 'Fixture' ? ['resultPrompt'] : [];
    for (const name of [...names.split(' '), ...ofMatch, 'unheardOf']) {
      const event = {
        eventFixtureId: 1,
        title: 'vs Oxley',
        eventType,
        contactLabelIds: [5],
        matchTime: -1,
        startDate: 1,
      };
      const { key = '' } = about(name, { eventFixtures: [event] });
      expect(has(key), `${eventType} ${name}: ${key}`).toBe(true);
      // Each known interaction needs a text of its own, and only the invented one may fall back to
      // "somebody". The name is in both arrays so that a failure shows which one it was.
      expect([name, key.endsWith('somebody')]).toEqual([name, name === 'unheardOf']);
    }
  }
});

it('names the training session that was moved, and counts them if there are several', () => {
  const event = {
    eventFixtureId: 1,
    title: 'Training',
    eventType: 'Training' as const,
    contactLabelIds: [5],
  };
  const [moved, other] = [2, 3].map((startDate) => ({ ...event, matchTime: -1, startDate }));
  const movedFrom = { matchTime: -1, startDate: 1 };
  // Two sessions give the first date "and 1 more", while the earlier date stands alone. The title
  // lacks "Otters" because an edited training session keeps its plain title.
  const [before, date] = [' on Mar 3rd', ' on Mar 3rd and 1 more'];
  expect(about('edited', { eventFixtures: [{ ...moved!, movedFrom }, other!] })).toEqual({
    key: 'notifications.sentences.moved',
    values: { title: 'Training', before, date },
  });
});

// Each row holds an interaction, the notification's fields and the expected part of the sentence.
// For invoices, a `paidTimestamp` of 5 means paid, while -1 means unpaid and lets "overdue" choose
// the text.
it.each<[string, Partial<Notification>, object]>([
  ['created', { goCardlessMandate: { details: '{"description":"It works"}' } }, { text: 'It works' }],
  [
    'unheardOf',
    { goCardlessMandate: { details: 'no json' } },
    { key: 'notifications.sentences.goCardLess.other', text: undefined },
  ],
  [
    'created',
    { stripeInvoice: { amount: 12.5, currency: 'GBP', paidTimestamp: 5 } },
    { key: 'notifications.paymentMade', text: 'GBP 12.5' },
  ],
  [
    'overdue',
    { stripeInvoice: { amount: 12.5, currency: 'GBP', paidTimestamp: -1 } },
    { key: 'notifications.paymentOverdue' },
  ],
  [
    'created',
    { forwardedEmail: { subject: '' }, interactionUsers: [] },
    { key: 'notifications.sentences.forwardedEmail.unnamed', text: '' },
  ],
  ['created', { websiteFeature: { contentType: 'news', title: 'T' }, interactionUsers: [] }, {}],
  ['created', { vimblyPost: { vimblyPostId: 1 } as VimblyPost }, { values: { caption: 'no caption' } }],
  [
    'added',
    { contactLabel: { contactLabelId: 9, name: 'Tour', displayTeam: false } },
    { key: 'notifications.sentences.added.group' },
  ],
  [
    'transferred',
    { contactLabel: { contactLabelId: 9, name: 'Seniors', displayTeam: false, formerTeam: 'Men’s 1sts' } },
    {
      key: 'notifications.sentences.transferred.group',
      values: { label: 'Seniors', formerTeam: 'Men’s 1sts' },
    },
  ],
  [
    'fake',
    { waitingRoomUsers: true },
    { key: 'notifications.sentences.waitingRoom', values: { people: 'Ann Lee', count: 1 } },
  ],
])('describes %s with %o', (name, fields, sentence) => {
  // Compares only the properties that a row lists, so rows can leave out values that don't matter
  // to them.
  expect(about(name, fields)).toMatchObject(sentence);
});

it('shortens lists of people and joins their names', () => {
  const people = ['Ann', 'Ben', 'Cat', 'Dan', 'Eve'].map((firstName) => ({
    firstName,
    fullName: `${firstName} X`,
  }));
  // One person appears with the full name, two or three with first names. Of five people two are
  // named, which leaves 5 - 2 = 3 others.
  const texts = [1, 2, 3, 5].map((count) => peopleText(people.slice(0, count), wording));
  expect(texts).toEqual(['Ann X', 'Ann & Ben', 'Ann, Ben & Cat', 'Ann, Ben & 3 others']);
  expect(joinNames(['Ana', 'Iker'], 'es-ES')).toBe('Ana e Iker');
  // In a plain replacement string, "$&" would insert the matched placeholder. The name has to come
  // through literally, and the second placeholder has to stay.
  expect(messageMerge('|!firstName!| |!firstName!|', 'Sam $&')).toBe('Sam $& |!firstName!|');
});
