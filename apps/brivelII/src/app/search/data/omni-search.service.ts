import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS, type HelpEntry } from '@app/area-slots';
import { hasOnlyOwnBroadcasts } from '@app/chats/data/chat-list';
import { ChatService } from '@app/chats/data/chat.service';
import { isSent } from '@app/chats/data/message-merge';
import { plainText } from '@app/chats/data/message-text';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService, type TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { isDeletedMessage } from '@common/conversations';
import { Environment } from '@common/environment';
import { fullName, isLive, labelsById } from '@common/members';
import type { Rights } from '@common/rights';
import { type Conversation, type ConversationMessage, POLL_TIME_MESSAGE } from '@common/wire/chats';
import type { BrivelSettings, Contact, ContactLabel, RecentSearches } from '@common/wire/contacts';
import {
  BehaviorSubject,
  combineLatest,
  debounce,
  filter,
  from,
  map,
  merge,
  type Observable,
  of,
  startWith,
  type Subscription,
  switchMap,
  take,
  takeUntil,
  timer,
} from 'rxjs';
import { addRecentKey, addRecentTerm, removeOldTerms } from './recent-searches';
import { QueryError, type SearchDocument, SearchIndex } from './search-index';
import {
  appPages,
  type HelpRecord,
  managerShortcuts,
  pageKey,
  type PageRecord,
  teamPages,
  toolPages,
} from './search-pages';

/** The index is updated once the data hasn't changed for this time, in milliseconds. */
const UPDATE_DELAY_MS = 2000;
/**
 * How long to wait for each kind of data before the index is created without it, in milliseconds. Data that arrives
 * later is added.
 */
const DATA_TIMEOUT_MS = 300;
/** If a search finds nothing because data is still missing, it waits for at most this time, in milliseconds. */
const ALL_DATA_TIMEOUT_MS = 10_000;
/**
 * The index is deleted if nobody has searched for this time, in milliseconds, because the index of a large club needs a
 * lot of memory.
 */
const UNUSED_INDEX_LIFETIME_MS = 40_000;
/** The index is created in steps of this length, in milliseconds. Between them, the browser can update the page. */
const STEP_MS = 8;
/** If a search has fewer results than this, similar words are accepted, too. */
const ENOUGH_RESULTS = 3;
const LARGE_INDEX_SIZE = 2500;
/** The search covers this number of the newest messages. */
const MAX_MESSAGES = 2000;

/** A search result. Its type says what `data` contains. */
export type SearchResult =
  | { type: 'contact'; ref: string; data: Contact }
  | { type: 'page'; ref: string; data: PageRecord }
  | { type: 'helpCenter'; ref: string; data: HelpRecord }
  | { type: 'chat'; ref: string; data: Conversation }
  | { type: 'message'; ref: string; data: ConversationMessage; extraData: Conversation };

export interface SearchResults {
  /** The results with the best ones first. The list is empty if nothing was found or searched. */
  autoComplete: SearchResult[];
  /** The text for which these results were found. Empty if the person has typed fewer than two letters. */
  searchTerm: string;
  isManager: boolean;
  /** True if data is still missing, so that the search will be repeated. */
  notReady?: boolean;
}

/** The suggestions before people type anything. */
export interface Suggestions {
  recent: { keys: SearchResult[]; terms: string[] };
  teams: TeamListEntry[];
  manager: PageRecord[];
  /** Whether the club's data hasn't been loaded yet. */
  notReady?: boolean;
}

interface SearchData {
  contacts: Contact[];
  labels: ContactLabel[];
  conversations: Conversation[];
  help: readonly HelpEntry[];
  rights: Rights;
  isWhole: boolean;
}

const noResults: SearchResults = { autoComplete: [], searchTerm: '', isManager: false };
const notLoadedSuggestions: Suggestions = {
  recent: { keys: [], terms: [] },
  teams: [],
  manager: [],
  notReady: true,
};

/**
 * Searches members, teams, chats, pages and help pages while people type. The search runs on the device, so it needs no
 * connection.
 */
@Injectable({ providedIn: 'root' })
export class OmniSearchService {
  private readonly account = inject(UserAccountService);
  private readonly analytics = inject(AnalyticsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly injector = inject(Injector);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private readonly labelUtils = inject(ContactLabelUtilsService);

  private readonly currentResults = new BehaviorSubject<SearchResults>(noResults);
  private readonly currentSuggestions = new BehaviorSubject(notLoadedSuggestions);
  readonly results: Observable<SearchResults> = this.currentResults;
  readonly suggestions: Observable<Suggestions> = this.currentSuggestions;

  private readonly searchData: Observable<SearchData>;
  private dataSubscription?: Subscription;
  /** The data from which a new index is being created. */
  private dataToIndex?: SearchData;
  private index?: SearchIndex;
  /**
   * Messages have their own index, because nearly every word appears in some message. In a common index, the search would
   * always find something, and never try similar words.
   */
  private messageIndex = new SearchIndex();
  private resultsByRef = new Map<string, SearchResult>();
  /**
   * Whether the index already contains the members and chats. They are loaded last after the first sign-in on a device.
   */
  private hasAllData = false;
  private isManager = false;
  private rights?: Rights;
  private teams: TeamListEntry[] = [];
  private currentSearchTerm = '';
  private deletionTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    const help = inject(AREA_SLOTS).find((slot) => slot.help)?.help;
    this.searchData = combineLatest({
      contacts: withTimeoutToEmptyList(
        combineLatest([
          inject(ContactsListService).viewContacts,
          this.addressBook.full2022AddressBookReady,
        ]).pipe(map(([contacts, complete]) => (complete ? contacts : undefined))),
      ),
      labels: withTimeoutToEmptyList(this.labels.currentContactLabels).pipe(
        map((labels) => labels.filter(isLive)),
      ),
      conversations: this.chats
        .getViewConversations()
        .pipe(map((chats) => chats?.filter((chat) => !hasOnlyOwnBroadcasts(chat)) ?? [])),
      help: (help ? lazyStream(help, this.injector) : of([])).pipe(startWith([])),
      rights: inject(RightsService).rightsChanges,
      isWhole: merge(
        combineLatest([this.addressBook.full2022AddressBookReady, this.chats.chatsReady2022]).pipe(
          filter((ready) => ready.every(Boolean)),
        ),
        timer(ALL_DATA_TIMEOUT_MS),
      ).pipe(
        take(1),
        map(() => true),
        startWith(false),
      ),
    });
    // Delete the index and the results after a switch to another club, because they belong to the previous one.
    this.account.clubService.currentClubChanges.subscribe(() => {
      this.deleteIndex();
      this.currentSuggestions.next(notLoadedSuggestions);
    });
  }

  /** Creates the index when somebody opens the search. An empty text also removes the results of the last search. */
  buildIndex(term?: string): void {
    if (term === '') {
      this.currentResults.next(noResults);
    }
    this.clearUpin60();
    if (this.dataSubscription) return;
    this.dataSubscription = this.searchData
      .pipe(
        // While the data is changing, wait before updating the index. If members or chats are still missing, update it
        // immediately.
        debounce(() => timer(this.hasAllData ? UPDATE_DELAY_MS : 0)),
        switchMap((sources) => from(this.createIndex(sources))),
      )
      .subscribe();
  }

  /** Searches for the text that people have typed so far. */
  autoComplete(text: string): void {
    const { isManager } = this;
    this.clearUpin60();
    if (text.trim().length < 2) {
      this.currentSearchTerm = '';
      this.currentResults.next({ ...noResults, isManager });
      return;
    }

    this.currentSearchTerm = text;
    if (!this.index) {
      this.buildIndex();
      this.currentResults.next({ ...noResults, isManager, notReady: true });
      return;
    }

    const autoComplete = this.findMatchingRefs(this.index, text).flatMap(
      (ref) => this.resultsByRef.get(ref) ?? [],
    );
    const notReady = !autoComplete.length && !this.hasAllData;
    this.currentResults.next({ autoComplete, isManager, searchTerm: text.replace(/\s+/g, ' '), notReady });
  }

  /** Adds a result that was opened to the recent searches. Chats aren't added. */
  insertToRecentSearches(key: string): void {
    const { autoComplete } = this.currentResults.value;
    const recent = this.recentSearches();
    const keys = /^(vc|hc|page)_/.test(key) ? addRecentKey(recent.keys, key) : recent.keys;
    const worthIt = this.currentSearchTerm.length > 5 && autoComplete.length > 3;
    const terms = worthIt ? addRecentTerm(recent.terms, this.currentSearchTerm) : recent.terms;
    this.updateSavedRecentSearches({ keys, terms });
    this.setSuggestedRecent();
  }

  private findMatchingRefs(index: SearchIndex, text: string): string[] {
    const refs = new Set<string>();
    const add = (matches: { ref: string }[]) => matches.forEach(({ ref }) => refs.add(ref));
    try {
      const query = toQuery(text);
      add(index.search(query));
      if (refs.size < ENOUGH_RESULTS) {
        add(index.search(text));
      }
      if (refs.size < ENOUGH_RESULTS) {
        add(index.searchSimilarWords(text));
      }
      add(this.messageIndex.search(query));
    } catch (error) {
      // The query is invalid. Return the results that were found so far.
      if (!(error instanceof QueryError)) throw error;
    }
    return [...refs];
  }

  /**
   * Creates the index in short steps, so that people can still type. Until the new index is complete, searches use the
   * previous one.
   */
  private async createIndex(sources: SearchData): Promise<void> {
    const { contacts, labels, help, rights } = sources;
    this.dataToIndex = sources;
    // People can also search for the titles of pages that they haven't opened yet, so load the texts of all areas.
    await this.language.loadAllTexts();
    const conversations = await this.chats.withNewestMessages(sources.conversations, MAX_MESSAGES);
    if (this.dataToIndex !== sources) return;

    const index = new SearchIndex();
    const messages = new SearchIndex();
    const byRef = new Map<string, SearchResult>();
    const names = labelsById(labels);
    const user = this.account.getCurrentUser();
    this.isManager = rights.isManager;
    this.rights = rights;
    this.teams = labels.length ? this.labelUtils.buildUserTeamList(this.labels, labels, user) : [];

    let since = performance.now();
    for (const [document, found] of this.createDocuments(contacts, names, conversations, help)) {
      (found.type === 'message' ? messages : index).add(document);
      byRef.set(document.repoId, found);
      if (performance.now() - since < STEP_MS) continue;
      await yieldToBrowser();
      // Stop if the index was deleted in the meantime, or if a newer one is being created.
      if (this.dataToIndex !== sources) return;
      since = performance.now();
    }

    this.index = index;
    this.messageIndex = messages;
    this.resultsByRef = byRef;
    this.hasAllData = sources.isWhole;
    const counted = index.size - conversations.length;
    if (counted > LARGE_INDEX_SIZE) {
      this.analytics.emitEvent('largeSearchFrame', `userId${user.userAccountId}`, `indexCount_${counted}`);
    }
    this.setSuggestedRecent();
    if (this.currentSearchTerm) {
      this.autoComplete(this.currentSearchTerm);
    }
  }

  private *createDocuments(
    contacts: Contact[],
    labels: ReadonlyMap<number, ContactLabel>,
    conversations: Conversation[],
    help: readonly HelpEntry[],
  ): Generator<[SearchDocument, SearchResult]> {
    for (const data of contacts) {
      const ref = `vc_${data.userAccountId}`;
      const teams = data.addressLabels.flatMap((place) => {
        const label = isLive(place) && labels.get(place.contactLabelId);
        return label ? label.name : [];
      });
      const document = {
        repoId: ref,
        title: fullName(data),
        body: teams.join(', '),
        body2: this.administratorLabel(data),
      };
      yield [document, { type: 'contact', ref, data }];
    }
    for (const data of this.searchablePages([...labels.values()])) {
      const ref = pageKey(data);
      const title = this.pageTitle(data);
      yield [
        { repoId: ref, title, body: data.altNames, body2: '' },
        { type: 'page', ref, data },
      ];
    }
    for (const data of this.helpRecords(help)) {
      const ref = `hc_${data.id}`;
      yield [
        { repoId: ref, title: data.heading, body: data.des, body2: '' },
        { type: 'helpCenter', ref, data },
      ];
    }
    const talks: Conversation[] = [];
    for (const conversation of conversations) {
      const ref = `con_${conversation.conversationId}`;
      const others = this.otherMemberNames(conversation);
      const data = {
        ...conversation,
        title: conversation.title || others.join(', '),
        conUsers: others.length > 1 ? others.join(', ') : (conversation.latestMessage?.message ?? ''),
      };
      const document = {
        repoId: ref,
        title: data.title,
        body: others.length > 1 ? others.join(', ') : data.title,
        body2: conversation.chatType ?? '',
      };
      talks.push(data);
      yield [document, { type: 'chat', ref, data }];
    }
    for (const [data, extraData] of newestMessages(talks)) {
      const ref = `message_${data.conversationMessageId}`;
      const message = plainText(data.message);
      yield [
        { repoId: ref, title: message, body: '', body2: '' },
        { type: 'message', ref, data: { ...data, message }, extraData },
      ];
    }
  }

  /** Returns all pages that people can search for. The pages of their own teams come first. */
  private searchablePages(labels: ContactLabel[]): PageRecord[] {
    const own = this.teams.flatMap((entry) => ('contactLabel' in entry ? entry.contactLabel : []));
    const others = labels.filter(({ displayTeam }) => displayTeam);
    const teams = [...labelsById([...own, ...others]).values()];
    const text = (key: string) => this.language.text(key);
    const info = text('search.info');
    const calendar = (name: string) => this.language.text('search.calendar', { name });
    // Administrators always find the documents, because they can activate them for the club on that page.
    const { customise } = this.account.clubService.getCurrentClub().clientSettings ?? {};
    const hasDocuments = !!customise?.clubDocuments || !!this.rights?.clubAdmin;
    const tools = toolPages(!this.resolution.isMobileResolution, (name) => text(`clubTools.about.${name}`));
    return [...appPages, ...tools, ...teams.flatMap((label) => teamPages(label, info, calendar))].filter(
      (page) =>
        (!page.managerOnly || this.isManager) &&
        this.canOpen(page) &&
        (page.funcName !== 'clubDocuments' || hasDocuments),
    );
  }

  private helpRecords(help: readonly HelpEntry[]): HelpRecord[] {
    const entries: HelpRecord[] = help.map(({ key, heading, description, icon }) => ({
      id: key,
      heading,
      des: description,
      icon,
      desktopPath: `/app/features/md/${key}`,
      appPath: `/s/features/${key}`,
    }));
    const own: HelpRecord[] = [
      {
        id: help.length,
        heading: this.language.text('adminMenu.helpCenter'),
        des: 'help, features',
        hideDes: true,
        icon: 'help-circle-outline',
        appPath: '/app/features',
        desktopPath: '/app/features',
      },
      {
        id: help.length + 1,
        heading: this.language.text('adminMenu.supportChat'),
        des: 'customer service, support, help',
        hideDes: true,
        icon: 'headset-outline',
        funcName: 'support',
      },
    ];
    return [...entries, ...own];
  }

  /** Returns the names of the other members in a chat. People who aren't in the club's list of members are left out. */
  private otherMemberNames({ conversationUsers }: Conversation): string[] {
    const { userAccountId: me } = this.account.getCurrentUser();
    return conversationUsers.flatMap(({ userAccountId }) => {
      const contact = userAccountId === me ? undefined : this.addressBook.getContactSync(userAccountId);
      return contact ? fullName(contact) : [];
    });
  }

  administratorLabel({ voucherAdministrator }: Contact): string {
    return voucherAdministrator ? this.language.text('search.clubAdmin') : '';
  }

  pageTitle({ headingTranslateString, otherHeading = '' }: PageRecord): string {
    return headingTranslateString ? this.language.text(headingTranslateString) : otherHeading;
  }

  private canOpen(page: PageRecord): boolean {
    return !page.isAllowed || (!!this.rights && page.isAllowed(this.rights));
  }

  private setSuggestedRecent(): void {
    const { keys, terms } = this.recentSearches();
    const manager = managerShortcuts.filter(
      (page) => (page.funcName || this.resolution.isMobileResolution) && this.canOpen(page),
    );
    this.currentSuggestions.next({
      recent: {
        keys: keys.flatMap((key) => this.resultsByRef.get(key) ?? []),
        terms: terms.map(({ term }) => term),
      },
      teams: this.teams,
      manager: this.isManager ? manager : [],
    });
  }

  private recentSearches(): RecentSearches {
    const { club } = this.account.clubService.getCurrentClub();
    const saved = this.account.getCurrentUser().brivelSettings?.recentSearches?.[club];
    return { keys: saved?.keys ?? [], terms: removeOldTerms(saved?.terms ?? []) };
  }

  private updateSavedRecentSearches(recent: RecentSearches): void {
    const user = this.account.getCurrentUser();
    const { club } = this.account.clubService.getCurrentClub();
    if (!user.userAccountId || !club) return;
    const withRecent = (before?: BrivelSettings | null) => ({
      ...before,
      recentSearches: { ...before?.recentSearches, [club]: recent },
    });
    // If somebody from the support team is signed in as a member, don't save the searches on the server.
    if (user.adminQr && club !== Environment.demoClub) {
      this.account.updateContactIsMe({ ...user, brivelSettings: withRecent(user.brivelSettings) });
    } else {
      void this.addressBook.changeSettings(withRecent, { isQuiet: true });
    }
  }

  private clearUpin60(): void {
    clearTimeout(this.deletionTimer);
    this.deletionTimer = setTimeout(() => this.deleteIndex(), UNUSED_INDEX_LIFETIME_MS);
  }

  private deleteIndex(): void {
    clearTimeout(this.deletionTimer);
    this.dataSubscription?.unsubscribe();
    this.dataSubscription = undefined;
    this.dataToIndex = undefined;
    this.index = undefined;
    this.messageIndex = new SearchIndex();
    this.hasAllData = false;
    this.resultsByRef = new Map();
  }
}

/** Returns the newest messages that people have written, without those that the app has created. */
function newestMessages(conversations: readonly Conversation[]): [ConversationMessage, Conversation][] {
  return conversations
    .flatMap((conversation) =>
      (conversation.messages ?? [])
        .filter((message) => isSent(message) && !message.statusMessage && !isDeletedMessage(message))
        .filter(({ message }) => message && message !== POLL_TIME_MESSAGE)
        .map((message): [ConversationMessage, Conversation] => [message, conversation]),
    )
    .sort(([one], [other]) => other.sentTimestamp - one.sentTimestamp)
    .slice(0, MAX_MESSAGES);
}

/** If the data doesn't arrive soon, emits an empty list first, so that people can already search the other data. */
function withTimeoutToEmptyList<T>(source: Observable<T[] | undefined>): Observable<T[]> {
  const known = source.pipe(filter((rows) => rows !== undefined));
  return merge(
    known,
    timer(DATA_TIMEOUT_MS).pipe(
      map((): T[] => []),
      takeUntil(known),
    ),
  );
}

/**
 * Creates the query for the index. With several words, a result must contain all of them, and the last word may be
 * incomplete. A single word can also be part of another word.
 */
function toQuery(text: string): string {
  // When people press the Enter key, the app itself adds a "+" before each word. Keep the text as it is then.
  if (text.includes('+')) return `${text}*`;
  const words = text.trim().split(/\s+/);
  return words.length > 1 ? `${words.map((word) => `+${word}`).join(' ')}*` : `*${words[0]}*`;
}
