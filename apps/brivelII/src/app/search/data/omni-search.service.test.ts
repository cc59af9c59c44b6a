/*
 * Tests how the search service creates, updates and deletes its index, what it finds and what it
 * saves. start() replaces the services behind it with stubs, returns the subjects that act as live
 * data, and records the latest results. The tests push data, call buildIndex() and autoComplete(),
 * and then move fake time past the service's delays of 2, 10 or 40 seconds. Creating an index also
 * awaits a dynamic import, so several tests poll with vi.waitFor() instead of relying on a single
 * time step.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { AREA_SLOTS } from '@app/area-slots';
import { ChatService } from '@app/chats/data/chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { Rights } from '@common/rights';
import type { Conversation } from '@common/wire/chats';
import type { BrivelSettings, Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { BehaviorSubject, NEVER, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { OmniSearchService, type SearchResults } from './omni-search.service';

const member = (userAccountId: number, firstName: string, lastName: string, more = {}) =>
  ({ userAccountId, firstName, lastName, address: {}, addressLabels: [], ...more }) as unknown as Contact;
const ann = member(1, 'Ann', 'Lee', { voucherAdministrator: true });
const members = [ann, member(2, 'Joanna', 'Leek'), member(3, 'Bo', 'Li')];
/**
 * The chat has no title, so the service builds one from the other members. User 3 is the signed-in
 * person and 99 isn't in the address book, which leaves "Ann Lee, Joanna Leek".
 */
const chat = {
  conversationId: 7,
  title: '',
  latestMessage: { message: 'Who has the keys?' },
  conversationUsers: [1, 2, 3, 99].map((userAccountId) => ({ userAccountId })),
  messages: [] as Conversation['messages'],
} as Conversation;

/** A broadcast message without replies. */
const sentToMany = {
  ...chat,
  conversationId: 8,
  userConversationData: { conversationUserId: 5 },
  messages: [{ broadcastMessage: true, previousMessageId: 0, messageIndex: 0, conversationUserId: 5 }],
} as Conversation;

function start(rights: Partial<Rights> = {}, { areRightsLoaded = true } = {}) {
  // Must come before the service is created, so that its timers run on fake time.
  vi.useFakeTimers();
  const contacts = new BehaviorSubject(members);
  const chats = new BehaviorSubject([chat, sentToMany]);
  const hasChats = new BehaviorSubject(true);
  // Both variables are replaced during a test, so the stubs and the returned object read them
  // through functions.
  let user = { userAccountId: 3, brivelSettings: null } as unknown as CurrentUser;
  let saved: BrivelSettings = { quickUpload: true };
  const known = new Map(members.map((one) => [one.userAccountId, one]));
  const account = {
    clubService: { currentClubChanges: NEVER, getCurrentClub: () => ({ club: 'reeds', addressBookId: 1 }) },
    getCurrentUser: () => user,
    updateContactIsMe: (changed: CurrentUser) => (user = changed),
  };
  const stands = (provide: unknown, useValue: unknown) => ({ provide, useValue });
  TestBed.configureTestingModule({
    providers: [
      stands(AREA_SLOTS, []),
      stands(UserAccountService, account),
      stands(AnalyticsService, { emitEvent: vi.fn() }),
      stands(AddressBookService, {
        full2022AddressBookReady: of(true),
        getContactSync: (id: number) => known.get(id),
        // Like the real flow, the saved settings must also appear in the current user, because the
        // service reads the earlier recent searches from there before it adds another one.
        changeSettings: async (change: (before: BrivelSettings) => BrivelSettings) => {
          user = { ...user, brivelSettings: (saved = change(saved)) };
        },
      }),
      stands(ChatService, {
        getViewConversations: () => chats,
        chatsReady2022: hasChats,
        // Returns the chats unchanged, so a test must put the messages into the chat itself.
        withNewestMessages: async (shown: Conversation[]) => shown,
      }),
      stands(ContactLabelService, { currentContactLabels: of([]) }),
      stands(ContactLabelUtilsService, {}),
      stands(ContactsListService, { viewContacts: contacts }),
      stands(RightsService, {
        rightsChanges: of({ isManager: false, ...rights }),
        areRightsLoaded: () => areRightsLoaded,
      }),
      stands(LanguageService, {
        current: signal('en'),
        // Texts are their own keys, so tests search for parts of keys, such as "admin" in
        // "search.clubAdmin".
        text: (key: string) => key,
        loadAllTexts: async () => undefined,
      }),
      stands(ResolutionService, { isMobileResolution: true }),
    ],
  });
  const search = TestBed.inject(OmniSearchService);
  let last: SearchResults | undefined;
  search.results.subscribe((results) => (last = results));
  // Keeps the order of the results, so comparing with toEqual() also checks the ranking.
  const found = () => last?.autoComplete.map(({ ref }) => ref);
  return { search, contacts, chats, hasChats, saved: () => saved, found, last: () => last };
}

it('repeats the search when the index is ready, and names only members of a chat whom the club knows', async () => {
  const { search, found, last } = start();
  search.buildIndex('');
  // No index exists yet, so the service only remembers the text. It runs the search again at the
  // end of indexInSteps().
  search.autoComplete('ann le');
  expect(last()?.notReady).toBe(true);
  await vi.waitFor(() => expect(found()).toEqual(['vc_1', 'con_7']), 10_000);
  expect(last()?.autoComplete[1]?.data).toMatchObject({ conUsers: 'Ann Lee, Joanna Leek' });
  // One letter is below the minimum of two, which clears the results and the search term.
  search.autoComplete('a');
  expect(last()).toMatchObject({ autoComplete: [], searchTerm: '' });
  search.autoComplete('admin');
  expect(found()).toContain('vc_1');
});

it('finds the club’s tools by their purpose, and says whom to ask if the person can’t use them', async () => {
  for (const canSetUpClub of [true, false]) {
    // A test module can't be configured again once a service was injected from it, and start()
    // runs twice here.
    TestBed.resetTestingModule();
    const { search, found } = start({ isManager: true, canSetUpClub });
    search.buildIndex();
    search.autoComplete('branding');
    // Long enough for the 10-second limit for missing data, but short of the 40 seconds after
    // which the unused index is deleted.
    await vi.advanceTimersByTimeAsync(12_000);
    expect(found()).toEqual([canSetUpClub ? 'page_appDesign' : 'page_help_appDesign']);
  }
});

it('doesn’t say whom to ask as long as the person’s rights aren’t known', async () => {
  const { search, found } = start({}, { areRightsLoaded: false });
  search.buildIndex();
  search.autoComplete('branding');
  await vi.advanceTimersByTimeAsync(12_000);
  expect(found()).not.toContain('page_help_appDesign');
});

it('updates the index two seconds after a change, deletes it when it is unused, and creates it again for a new search', async () => {
  const { search, contacts, found, last } = start();
  search.buildIndex();
  await vi.advanceTimersByTimeAsync(0);
  // Once an index with all data exists, a change waits for 2000 ms. Until then, searches use the
  // old index, which doesn't know Wren.
  contacts.next([...members, member(4, 'Wren', 'Ito')]);
  search.autoComplete('wren');
  expect(found()).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  await vi.waitFor(() => expect(found()).toEqual(['vc_4']), 10_000);

  // The finished update repeated the search and so restarted the deletion timer. The full 40
  // seconds are therefore needed from here.
  await vi.advanceTimersByTimeAsync(40_000);
  search.autoComplete('wre');
  expect(last()?.notReady).toBe(true);
  await vi.waitFor(() => expect(found()).toEqual(['vc_4']), 10_000);
});

it('keeps the newer index if the older one takes longer to create', async () => {
  const { search, contacts, found } = start();
  let time = 0;
  // Each reading is 10 ms after the last one, more than the step length of 8 ms, so the first
  // index pauses after each entry.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (time += 10));
  search.buildIndex();
  await vi.advanceTimersByTimeAsync(3);
  // With a clock that stands still, the second index needs no pauses and can overtake the first.
  // The first one stops at its next check, because `dataToIndex` has been replaced.
  clock.mockImplementation(() => time);
  contacts.next([...members, member(4, 'Wren', 'Ito')]);
  await vi.advanceTimersByTimeAsync(5000);
  clock.mockRestore();
  search.autoComplete('wren');
  expect(found()).toEqual(['vc_4']);
});

it('says that nothing was found only when the chats are loaded or take too long', async () => {
  const { search, chats, hasChats, found, last } = start();
  // Without loaded chats, `hasAllData` stays false until the 10-second timer ends, so an empty
  // result counts as not ready.
  hasChats.next(false);
  chats.next([]);
  search.buildIndex();
  await vi.advanceTimersByTimeAsync(0);
  search.autoComplete('curry');
  expect(last()?.notReady).toBe(true);
  chats.next([{ ...chat, title: 'Curry night' }]);
  hasChats.next(true);
  await vi.advanceTimersByTimeAsync(10);
  await vi.waitFor(() => expect(found()).toEqual(['con_7']), 10_000);

  // The running stream already took its one "ready" value, so this only affects the next index.
  // The 40 seconds below delete the current one.
  hasChats.next(false);
  search.buildIndex();
  await vi.advanceTimersByTimeAsync(40_000);
  search.autoComplete('nowhere');
  await vi.advanceTimersByTimeAsync(100);
  expect(last()?.notReady).toBe(true);
  // Together with the 100 ms before, this passes the 10-second limit. The index is then created
  // again as complete, and the repeated search reports a final empty result.
  await vi.advanceTimersByTimeAsync(10_500);
  expect(last()?.notReady).toBe(false);
});

it('finds messages with the newest first, but no deleted or automatic ones', async () => {
  const { search, chats, found, last } = start();
  // The ID is also the time of sending, so message 14 is newer than message 11.
  const said = (conversationMessageId: number, message: string, more = {}) => ({
    conversationMessageId,
    message,
    sentTimestamp: conversationMessageId,
    previousMessageId: 1,
    ...more,
  });
  const messages = [
    said(11, 'The <b>trombone</b> &amp; the balls'),
    said(12, 'trombone', { statusMessage: true }),
    said(13, 'My trombone', { deleted: 5 }),
    said(14, 'Whose trombone is this?'),
    said(0, 'trombone, not sent yet'),
  ];
  chats.next([{ ...chat, messages } as unknown as Conversation]);
  search.buildIndex();
  search.autoComplete('trombone');
  await vi.waitFor(() => expect(found()).toEqual(['message_14', 'message_11']), 10_000);
  expect(last()?.autoComplete[1]).toMatchObject({
    data: { message: 'The trombone & the balls' },
    extraData: { conversationId: 7, title: 'Ann Lee, Joanna Leek' },
  });
  // All words must be in the message.
  search.autoComplete('trombone violin');
  // Similar words are only tried in the main index, not in the one for messages, so nothing makes
  // up for the missing "violin".
  expect(found()).toEqual([]);
});

it('stores recently opened members for this club, but no chats', async () => {
  const { search, saved } = start();
  search.buildIndex();
  await vi.advanceTimersByTimeAsync(0);
  // This text has five characters, below the minimum of six for recent terms, so `terms` stays
  // empty.
  search.autoComplete('bo li');
  search.insertToRecentSearches('vc_3');
  search.insertToRecentSearches('con_7');
  // The existing `quickUpload` must survive, because the service merges its change into the
  // settings.
  expect(saved()).toEqual({
    quickUpload: true,
    recentSearches: { reeds: { keys: ['vc_3'], terms: [] } },
  });
});
