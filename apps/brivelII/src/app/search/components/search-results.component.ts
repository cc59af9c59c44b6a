import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  inject,
  Injector,
  input,
  linkedSignal,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { GotoPageService, type PageLink } from '@app/home/data/goto-page.service';
import { MemberPageService } from '@app/home/data/member-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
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
import { pageDrawn } from '@app/shared/rendered-signal';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import * as icons from '../data/icons';
import { OmniSearchService, type SearchResult } from '../data/omni-search.service';
import type { PageRecord } from '../data/search-pages';
import { AskSomebodyComponent } from './ask-somebody.component';

type ResultType = SearchResult['type'];
type ResultOfType<Type extends ResultType> = Extract<SearchResult, { type: Type }>;
type ResultsByType = { [Type in ResultType]: ResultOfType<Type>[] };

/** The sections that are drawn together. Typing stays fast because the browser is free between these steps. */
const DRAWING_STEPS: ResultType[][] = [['page'], ['contact'], ['chat', 'message', 'helpCenter']];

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
    AskSomebodyComponent,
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
  private readonly alerts = inject(AlertsService);
  private readonly injector = inject(Injector);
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
  protected readonly helpers = this.search.helpers;
  protected readonly isSupportUser = this.account.isSupportUser();

  /** The text to highlight in the results. */
  protected readonly highlightedText = computed(() => this.results().searchTerm.replaceAll('+', '').trim());
  private readonly resultsByType = computed((): ResultsByType => {
    const { autoComplete: results } = this.results();
    const ofType = <Type extends ResultType>(type: Type) =>
      results.filter((result): result is ResultOfType<Type> => result.type === type);
    return {
      page: ofType('page'),
      contact: ofType('contact'),
      chat: ofType('chat'),
      message: ofType('message'),
      helpCenter: ofType('helpCenter'),
    };
  });
  /** The results that are on the screen. Until a section is drawn again, it keeps its previous results. */
  private readonly drawnResults = signal(this.resultsByType());
  private readonly searchTerm = computed(() => this.results().searchTerm);
  /**
   * The number of visible results in each section. It is reset for a new search text, but not when the club's data
   * changes.
   */
  private readonly visibleCounts = linkedSignal({
    source: this.searchTerm,
    computation: () => INITIAL_COUNTS,
  });

  protected readonly pages = computed(() => this.drawnResults().page.slice(0, this.visibleCounts().page));
  protected readonly contacts = computed(() => {
    const { addressBookId } = this.account.clubService.getCurrentClub();
    const visibleResults = this.drawnResults().contact.slice(0, this.visibleCounts().contact);
    const members = visibleResults.map(({ data }) => data);
    const membersWithTeams = this.contactUtils.calcAllTeams(members, this.labels() ?? [], addressBookId);
    return visibleResults.map(({ ref }, index) => {
      const member = membersWithTeams[index] as Contact;
      return { ref, data: { ...member, body2: this.search.administratorLabel(member) } };
    });
  });
  protected readonly chats = computed(() => this.drawnResults().chat.slice(0, this.visibleCounts().chat));
  protected readonly messages = computed(() =>
    this.drawnResults().message.slice(0, this.visibleCounts().message),
  );
  protected readonly help = computed(() =>
    this.drawnResults().helpCenter.slice(0, this.visibleCounts().helpCenter),
  );
  protected readonly hiddenCounts = computed(() => {
    const visibleCounts = this.visibleCounts();
    const countHidden = (type: ResultType) =>
      Math.max(0, this.drawnResults()[type].length - visibleCounts[type]);
    return {
      page: countHidden('page'),
      contact: countHidden('contact'),
      chat: countHidden('chat'),
      message: countHidden('message'),
      helpCenter: countHidden('helpCenter'),
    };
  });

  constructor() {
    addIcons(icons);
    this.search.buildIndex('');
    effect(() => {
      const text = this.text();
      untracked(() => this.search.autoComplete(text));
    });
    effect(() => {
      const newResults = this.resultsByType();
      untracked(() => void this.drawInSteps(newResults));
    });
  }

  private async drawInSteps(newResults: ResultsByType): Promise<void> {
    for (const types of DRAWING_STEPS) {
      const isOutdated = newResults !== this.resultsByType();
      if (isOutdated) return;

      const previousResults = this.drawnResults();
      const changes = Object.fromEntries(types.map((type) => [type, newResults[type]]));
      this.drawnResults.set({ ...previousResults, ...changes });
      const isEmpty = types.every((type) => !newResults[type].length && !previousResults[type].length);
      if (!isEmpty) {
        await pageDrawn();
      }
    }
  }

  /** The index at which the list of all teams begins. It is 0 if nobody in the family has a team or group. */
  private readonly allTeamsIndex = computed(() =>
    this.suggestions().teams.findIndex((entry) => 'label' in entry && entry.label === 'teamsPage.allTeams'),
  );
  protected readonly hasOwnTeams = computed(() => this.allTeamsIndex() !== 0);
  /** The teams and groups of the person and their children. If there are none, the first teams of the club. */
  protected readonly suggestedTeams = computed(() => {
    const { teams } = this.suggestions();
    const hasFamilyTeams = this.allTeamsIndex() > 0;
    const entries = hasFamilyTeams ? teams.slice(0, this.allTeamsIndex()) : teams;
    return entries.filter((entry) => 'contactLabel' in entry).slice(0, MAX_TEAMS);
  });

  /** Whether the entry at this index is the first one of another family member. */
  protected isFirstTeamOfMember(index: number): boolean {
    const member = this.suggestedTeams()[index]?.theContact;
    const previousMember = this.suggestedTeams()[index - 1]?.theContact;
    return index > 0 && member?.userAccountId !== previousMember?.userAccountId;
  }

  protected showAllInSteps(type: ResultType): void {
    const { autoComplete: results } = this.results();
    const visibleCount = this.visibleCounts()[type] + RESULTS_PER_STEP;
    this.visibleCounts.update((counts) => ({ ...counts, [type]: visibleCount }));
    if (visibleCount >= this.resultsByType()[type].length) return;

    requestAnimationFrame(() => {
      const hasNewResults = this.results().autoComplete !== results;
      if (!hasNewResults) {
        this.showAllInSteps(type);
      }
    });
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

  /** Opens a page or an action. If it needs an explanation, this comes first. */
  protected async openPage(page: PageRecord, ref?: string): Promise<void> {
    const isConfirmed = !page.isHelp || (await this.explain(page));
    if (!isConfirmed) return;

    if (page.runs) {
      this.closeSearch(ref);
      await page.runs(this.injector);
    } else {
      await this.gotoPage(page, ref);
    }
  }

  /** Shows a help text. Returns true if the person wants to go to the page that it is about. */
  private async explain(page: PageRecord): Promise<boolean> {
    const title = this.pageTitle(page);
    const leadsToPage = !!page.appPath || !!page.funcName;
    if (leadsToPage) return this.alerts.confirm(title, page.description, 'achievements.takeMe', 'Close');

    await this.alerts.showMessage(title, page.description);
    return false;
  }

  protected async gotoPage(page: PageLink, ref?: string): Promise<void> {
    this.closeSearch(ref);
    await this.pageOpener.open({
      ...page,
      appPath: this.addCurrentTab(page.appPath),
      desktopPath: this.addCurrentTab(page.desktopPath),
    });
  }

  /** Pages whose path begins with "/s/" exist in every tab. Returns the path in the current tab for them. */
  private addCurrentTab(path = ''): string {
    const isInEveryTab = path.startsWith('/s/');
    return isInEveryTab ? `/app/${this.currentTab()}${path}` : path;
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

  private async openChat(chatPath: string, ref: string): Promise<void> {
    this.closeSearch(ref);
    const chatRoute = this.resolution.isMobileResolution ? 'open' : 'open-md';
    await this.navigation.navigateForward(`/app/chats/${chatRoute}/${chatPath}`);
  }

  protected async openTeam({ contactLabelId }: ContactLabel): Promise<void> {
    this.closeSearch();
    await this.pageOpener.open({ funcName: 'openTeam', funcData: contactLabelId });
  }

  private closeSearch(openedRef?: string): void {
    if (openedRef) {
      this.search.insertToRecentSearches(openedRef);
    }
    this.close()?.();
  }
}
