import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, effect, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { GotoPageService, type PageLink } from '@app/home/data/goto-page.service';
import { MemberPageService } from '@app/home/data/member-page.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { highlightSearch } from '@app/shared/data/texts';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import * as icons from '../data/icons';
import { OmniSearchService, type SearchResult } from '../data/omni-search.service';
import type { PageRecord } from '../data/search-pages';

type ResultType = SearchResult['type'];
type ResultOfType<Type extends ResultType> = Extract<SearchResult, { type: Type }>;

/** How many results each section shows until people tap "more". */
const INITIAL_COUNTS: Record<ResultType, number> = {
  page: 4,
  contact: 5,
  chat: 4,
  message: 4,
  helpCenter: 4,
};
const MAX_TEAMS = 8;
/** How many results are added at once. A long section is rendered in steps, so that the page doesn't freeze. */
const RESULTS_PER_STEP = 40;

/** The search results by section. Before people type anything, it shows suggestions and recent searches. */
@Component({
  selector: 'app-search-results',
  imports: [
    ionic,
    ContactLabelIconComponent,
    ContactRowComponent,
    DateTimePipe,
    DependantInEventComponent,
    NgTemplateOutlet,
    SafePipe,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './search-results.component.html',
  styleUrl: './search-results.component.css',
})
export class SearchResultsComponent {
  private readonly account = inject(UserAccountService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly members = inject(MemberPageService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly search = inject(OmniSearchService);
  private readonly contactUtils = inject(ContactUtilsService);

  /** The text in the search bar. */
  readonly text = input('');
  /** The name of the current tab. Some pages open within it. */
  readonly currentTab = input('dashboard');
  /** Called with a recent search that the person has selected, to put it into the search bar. */
  readonly setTerm = input<(text: string) => void>();
  /** Called after a result was opened, to close the search. */
  readonly close = input<() => void>();

  protected readonly suggestions = toSignal(this.search.suggestions, { requireSync: true });
  protected readonly results = toSignal(this.search.results, { requireSync: true });
  protected readonly isSupportUser = this.account.isSupportUser();

  /** The text to highlight in the results. */
  protected readonly highlightedText = computed(() => this.results().searchTerm.replaceAll('+', '').trim());
  private readonly resultsByType = computed(() => {
    const { autoComplete } = this.results();
    const of = <Type extends ResultType>(kind: Type) =>
      autoComplete.filter((found): found is ResultOfType<Type> => found.type === kind);
    return {
      page: of('page'),
      contact: of('contact'),
      chat: of('chat'),
      message: of('message'),
      helpCenter: of('helpCenter'),
    };
  });
  private readonly searchTerm = computed(() => this.results().searchTerm);
  /**
   * The number of visible results in each section. It is reset for a new search text, but not when the club's data
   * changes.
   */
  private readonly visibleCounts = linkedSignal({
    source: this.searchTerm,
    computation: () => INITIAL_COUNTS,
  });

  protected readonly pages = computed(() => this.resultsByType().page.slice(0, this.visibleCounts().page));
  protected readonly contacts = computed(() => {
    const labels = this.labels() ?? [];
    const { addressBookId } = this.account.clubService.getCurrentClub();
    const shown = this.resultsByType().contact.slice(0, this.visibleCounts().contact);
    const named = this.contactUtils.calcAllTeams(
      shown.map(({ data }) => data),
      labels,
      addressBookId,
    );
    return shown.map(({ ref }, at) => {
      const data = named[at] as Contact;
      return { ref, data: { ...data, body2: this.search.administratorLabel(data) } };
    });
  });
  /** The sections below the members. They are rendered a moment after the members, so that typing stays fast. */
  private readonly delayedResults = signal(this.resultsByType());
  protected readonly chats = computed(() => this.delayedResults().chat.slice(0, this.visibleCounts().chat));
  protected readonly messages = computed(() =>
    this.delayedResults().message.slice(0, this.visibleCounts().message),
  );
  protected readonly help = computed(() =>
    this.delayedResults().helpCenter.slice(0, this.visibleCounts().helpCenter),
  );
  protected readonly hiddenCounts = computed(() => {
    const limits = this.visibleCounts();
    const more = (kind: ResultType) => Math.max(0, this.resultsByType()[kind].length - limits[kind]);
    return {
      page: more('page'),
      contact: more('contact'),
      chat: more('chat'),
      message: more('message'),
      helpCenter: more('helpCenter'),
    };
  });

  constructor() {
    addIcons(icons);
    this.search.buildIndex('');
    effect(() => {
      const text = this.text();
      untracked(() => this.search.autoComplete(text));
    });
    effect((onCleanup) => {
      const sections = this.resultsByType();
      const following = setTimeout(() => this.delayedResults.set(sections));
      onCleanup(() => clearTimeout(following));
    });
  }

  /** The index at which the list of all teams begins. It is 0 if nobody in the family has a team or group. */
  private readonly allTeamsIndex = computed(() =>
    this.suggestions().teams.findIndex((entry) => 'label' in entry && entry.label === 'teamsPage.allTeams'),
  );
  protected readonly hasOwnTeams = computed(() => this.allTeamsIndex() !== 0);
  /** The teams and groups of the person and their children. If there are none, the first teams of the club. */
  protected readonly suggestedTeams = computed(() => {
    const { teams } = this.suggestions();
    const near = this.allTeamsIndex() > 0 ? teams.slice(0, this.allTeamsIndex()) : teams;
    return near.filter((entry) => 'contactLabel' in entry).slice(0, MAX_TEAMS);
  });

  /** Whether the entry at this index is the first one of another family member. */
  protected isFirstTeamOfMember(at: number): boolean {
    const of = (index: number) => this.suggestedTeams()[index]?.theContact?.userAccountId;
    return at > 0 && of(at) !== of(at - 1);
  }

  protected showAllInSteps(kind: ResultType): void {
    const all = this.resultsByType()[kind].length + 1;
    const next = Math.min(all, this.visibleCounts()[kind] + RESULTS_PER_STEP);
    this.visibleCounts.update((limits) => ({ ...limits, [kind]: next }));
    const { autoComplete } = this.results();
    if (next < all) {
      requestAnimationFrame(() => {
        if (this.results().autoComplete === autoComplete) {
          this.showAllInSteps(kind);
        }
      });
    }
  }

  protected pageTitle(page: PageRecord): string {
    return this.search.pageTitle(page);
  }

  /** Returns the text as HTML, with the search term highlighted. */
  protected highlightMatches(text: string): string {
    return highlightSearch(escapeMarkup(text), escapeMarkup(this.highlightedText()), { length: 60 });
  }

  /** Removes HTML tags from a chat's last message. */
  protected removeHtmlTags(message = ''): string {
    return message.replace(/<[^>]*>/g, ' ');
  }

  protected async gotoPage(record: PageLink, ref?: string): Promise<void> {
    this.closeSearch(ref);
    const beside = (path = '') => (path.startsWith('/s/') ? `/app/${this.currentTab()}${path}` : path);
    await this.pageOpener.open({
      ...record,
      appPath: beside(record.appPath),
      desktopPath: beside(record.desktopPath),
    });
  }

  protected async gotoContact({ userAccountId }: Contact, ref: string): Promise<void> {
    this.closeSearch(ref);
    await this.members.open(userAccountId);
  }

  protected async gotoChat({ conversationId }: Conversation, ref: string): Promise<void> {
    await this.openChat(`${conversationId}`, ref);
  }

  protected async gotoMessage(
    { conversationId }: Conversation,
    { conversationMessageId }: ConversationMessage,
    ref: string,
  ): Promise<void> {
    await this.openChat(`${conversationId}/${conversationMessageId}`, ref);
  }

  private async openChat(place: string, ref: string): Promise<void> {
    this.closeSearch(ref);
    const open = this.resolution.isMobileResolution ? 'open' : 'open-md';
    await this.navigation.navigateForward(`/app/chats/${open}/${place}`);
  }

  protected async openTeam({ contactLabelId }: ContactLabel): Promise<void> {
    this.closeSearch();
    await this.pageOpener.open({ funcName: 'openTeam', funcData: contactLabelId });
  }

  private closeSearch(ref?: string): void {
    if (ref) {
      this.search.insertToRecentSearches(ref);
    }
    this.close()?.();
  }
}
