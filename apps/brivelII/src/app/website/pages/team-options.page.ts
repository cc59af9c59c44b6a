import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  numberAttribute,
  resource,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { toMediaUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { RichTextComponent } from '@app/shared/components/rich-text.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { CropDeliveryService } from '@app/shared/data/images/crop-delivery.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName, isLive } from '@common/members';
import { hasConflict, isDeepEqual, mergeChanges } from '@common/merge-changes';
import type {
  Contact,
  ContactLabel,
  SquadEntry,
  TeamSiteData,
  TeamSitePage,
  TrainingTime,
} from '@common/wire/contacts';
import type { BlockContact, SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { SiteSwitchComponent } from '../components/site-switch.component';
import { SquadSheetComponent } from '../components/squad-sheet.component';
import { leadsTo } from '../data/menu-tree';
import { PasteCleanService } from '../data/paste-clean.service';
import { routesFile, teamPath } from '../data/publish-routes';
import { PublishService } from '../data/publish.service';
import { liveAddress } from '../data/site-links';
import { SiteMembersService } from '../data/site-members.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { TeamMembersService } from '../data/team-members.service';
import { completeSite, siteOf, teamStatus } from '../data/team-site';
import { squadInfo, squadOf, type SquadPerson, storedSquad } from '../data/team-squad';
import { WebImagesService } from '../data/web-images.service';
import { WebMenuService } from '../data/web-menu.service';
import { fixedTag, teamTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { SquadHtmlService } from '../render/squad-html.service';
import {
  contactsBlock,
  createPage,
  editSessions,
  organiseSquad,
  pageEditor,
  siteImageLibrary,
} from '../website.screens';

enum TeamPageTab {
  HOME,
  CALENDAR,
  NEWS,
  SQUAD,
}

const tabs = [
  { tab: TeamPageTab.HOME, name: 'homeTitle' },
  { tab: TeamPageTab.CALENDAR, name: 'calendar', page: 'hasCalendar' },
  { tab: TeamPageTab.NEWS, name: 'news', page: 'hasNews' },
  { tab: TeamPageTab.SQUAD, name: 'squad', page: 'hasSquad' },
] as const;

/** The social media feeds of the team and of its league, with the names of their stored fields. */
const socialFeeds = [
  {
    whose: 'team',
    network: 'stSocial',
    word: 'stSocialDes',
    twitter: 'twitterHandle',
    instagram: 'teamInstagramHandle',
  },
  {
    whose: 'league',
    network: 'ndSocial',
    word: 'ndSocialDes',
    twitter: 'leagueTwitterHandle',
    instagram: 'leagueInstagramHandle',
  },
] as const;

type TeamPeople = ReturnType<typeof squadOf> & { people: ReadonlyMap<number, Contact> };

/** A conflict: the original data, and what somebody else has changed in the meantime. */
interface Conflict<T> {
  before: T;
  theirs: T;
}

/** How long the person waits for the upload of a picture. After that, the upload continues in the background. */
const UPLOAD_WAIT_MS = 5000;
const textPrefix = 'website.teamsPage.teamsOptionsPage';

/** Edits a team's pages on the website: its main page, calendar, news and squad. */
@Component({
  selector: 'app-team-options',
  imports: [
    ionic,
    DateTimePipe,
    DndDirective,
    LoadingStateComponent,
    RichTextComponent,
    RouterLink,
    SiteSwitchComponent,
    SquadSheetComponent,
    StandardHeaderComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './team-options.page.html',
  styleUrl: './team-options.page.css',
})
export class TeamOptionsPage {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly delivery = inject(CropDeliveryService);
  private readonly images = inject(WebImagesService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly teamMembersService = inject(TeamMembersService);
  private readonly modals = inject(ModalService);
  protected readonly siteMembers = inject(SiteMembersService);
  protected readonly pages = inject(WebPagesService);
  protected readonly pasting = inject(PasteCleanService);
  private readonly publishing = inject(PublishService);
  private readonly sps = inject(SquadHtmlService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly contactLabelId = input.required({ transform: numberAttribute });

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly textPrefix = textPrefix;
  protected readonly tabs = tabs;
  protected readonly socialFeeds = socialFeeds;
  protected readonly Tab = TeamPageTab;
  protected readonly activeTab = signal(TeamPageTab.HOME);
  protected readonly tab = computed(() => tabs[this.activeTab()]);
  protected readonly eventTypes = ['fixtures', 'results', 'training', 'social'] as const;

  protected readonly allLabels = toSignal(this.labels.currentContactLabels);
  /** The team as it is saved on the server. */
  protected readonly team = computed(() =>
    this.allLabels()?.find((one) => one.contactLabelId === this.contactLabelId() && isLive(one)),
  );

  /** The team's data that this page has last sent to the server. */
  private lastSentData?: TeamSiteData;
  /** The person's changes, merged with those that others save in the meantime. `contest` contains conflicts. */
  private readonly draft = linkedSignal<
    ContactLabel | undefined,
    { before: TeamSiteData; now: TeamSiteData; contest?: Conflict<TeamSiteData> } | undefined
  >({
    source: this.team,
    computation: (label, last) => {
      if (!label) return last?.value;

      const latest = siteOf(label);
      const isSameTeam = last?.source?.contactLabelId === label.contactLabelId;
      if (!last?.value || !isSameTeam) return { before: latest, now: latest };

      const { before, now } = last.value;
      const isContested = [before, this.lastSentData ?? before].every((known) =>
        hasConflict(known, now, latest),
      );
      const known = last.value.contest;
      const contest = isContested ? { before: known?.before ?? before, theirs: latest } : known;
      return { before: latest, now: mergeChanges(before, now, latest), contest };
    },
  });
  protected readonly siteData = computed(() => this.draft()?.now);
  protected readonly teamPage = computed((): TeamSitePage => this.siteData()?.teamPage ?? {});
  /** Counts changes that aren't part of the draft, such as the picture and the squad. */
  private readonly otherChangeCount = signal(0);
  protected readonly hasChanges = computed(() => {
    const draft = this.draft();
    return this.otherChangeCount() > 0 || (!!draft && !isDeepEqual(draft.before, draft.now));
  });

  private readonly siteSettings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly menu = toSignal(inject(WebMenuService).getViewMenu());
  /** True if the published team is missing in the website's menu, where visitors would find it. */
  protected readonly isMissingInMenu = computed(() => {
    const { public: isPublic, lastPublishedTimestamp } = this.team()?.sitesData ?? {};
    const items = this.menu()?.mainMenu;
    return (
      !!isPublic && !!lastPublishedTimestamp && !!items && !leadsTo(items, teamPath(this.contactLabelId()))
    );
  });
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly headerImage = computed(() => {
    const own = this.team()?.imageUrl;
    const source =
      (typeof own === 'string' && own) || this.siteSettings()?.defaultHeaderImage || this.club().bannerImage;
    return source ? toSafeImageUrl(source) : '';
  });

  /** Changing this number resets the editor of the introduction. */
  protected readonly editorVersion = signal(0);
  /** The introduction that the person has last typed. */
  private lastTypedIntro = '';
  /**
   * The initial text in the editor of the introduction. It is updated when the editor opens, and when somebody else has
   * changed the introduction.
   */
  protected readonly introText = linkedSignal<{ shown: string; text: string }, string>({
    source: () => ({
      shown: `${this.activeTab()} ${this.editorVersion()}`,
      text: this.teamPage().introText ?? '',
    }),
    computation: ({ shown, text }, last) =>
      last?.source.shown === shown && text === this.lastTypedIntro ? last.value : text,
  });
  private readonly introEditor = viewChild(RichTextComponent);

  private readonly loadedMembers = toSignal(this.addressBook.viewAddressBook);

  private readonly allPages = toSignal(this.pages.getViewAllPages());
  /** The articles about the team, with the latest first. Undefined until they are loaded. */
  protected readonly filteredArticles = computed(() =>
    this.allPages()
      ?.filter(
        ({ template, data }) =>
          ['News article', 'News'].includes(template) &&
          data.tags?.some(({ tagDataId }) => tagDataId === this.contactLabelId()),
      )
      .sort((one, other) => articleTime(other) - articleTime(one)),
  );

  private readonly savedSquadEntries = computed(() => this.team()?.sitesData?.squadData?.squadInfo ?? []);
  /**
   * The ids of the team and its squad as a text, so that the members are only loaded again if one of the ids changes.
   */
  private readonly memberIds = computed(() => {
    const ids = this.savedSquadEntries().flatMap(({ userAccountId }) => userAccountId ?? []);
    return this.team() && [this.contactLabelId(), ...ids.sort((one, other) => one - other)].join();
  });
  protected readonly teamMembers = resource({
    params: this.memberIds,
    loader: () => this.teamMembersService.of(this.contactLabelId(), this.savedSquadEntries()),
  });
  private readonly teamPeople = computed((): TeamPeople | undefined => {
    const people = this.teamMembers.hasValue() ? this.teamMembers.value() : undefined;
    return people && { people, ...squadOf(people.values(), this.contactLabelId()) };
  });
  /** The squad before the person's changes, which is needed to merge other people's changes. */
  private readonly squadBeforeChanges = signal<SquadEntry[] | undefined>(undefined);
  /** The saved squad, with the data of its members. If it is empty, all members of the team are in the squad. */
  private readonly savedSquad = computed((): SquadPerson[] | undefined => {
    const all = this.teamPeople();
    const known = all && storedSquad(this.savedSquadEntries(), all.people);
    return known?.length ? known : all?.squad;
  });
  /** The squad with the person's changes. */
  protected readonly teamData = linkedSignal<SquadPerson[] | undefined, SquadPerson[] | undefined>({
    source: this.savedSquad,
    computation: (stored, last) => (last?.value && this.squadBeforeChanges() ? last.value : stored),
  });
  protected readonly excludedTeamData = computed((): SquadPerson[] => {
    const excluded = this.teamPeople()?.excluded ?? [];
    const subtitle = this.language.text('website.squad.excluded');
    return excluded.length ? [{ subtitle }, ...excluded] : [];
  });
  /** Members of the team who aren't in the squad, because they joined later or were removed from it. */
  protected readonly membersOutsideSquad = computed((): SquadPerson[] => {
    const shown = this.teamData();
    const ids = new Set(shown?.map(({ userAccountId }) => userAccountId));
    const all = shown ? this.teamPeople()?.squad : [];
    return all?.filter(({ userAccountId }) => !ids.has(userAccountId)) ?? [];
  });
  protected readonly noMembersFound = computed(
    () => !!this.teamData() && !this.teamData()?.length && !this.excludedTeamData().length,
  );
  protected readonly teamDataHTML = resource({
    params: this.teamData,
    loader: ({ params }) => this.sps.buildTeamDataHtml(params),
  });
  protected readonly excludedTeamDataHTML = resource({
    params: this.excludedTeamData,
    loader: ({ params }) => this.sps.buildTeamDataHtml(params),
  });

  constructor() {
    guardUnsavedChanges(this.hasChanges);
  }

  protected openTab(tab: TeamPageTab): void {
    this.activeTab.set(tab);
    // Create the editor of the introduction again, with the latest text.
    this.editorVersion.update((turn) => turn + 1);
  }

  async canDeactivate(): Promise<boolean> {
    if (!this.hasChanges()) return true;
    const leaves = await this.alerts.confirmDiscard();
    if (leaves) {
      this.discardChanges();
    }
    return leaves;
  }

  /**
   * Discards all changes. This page can stay open in the background, and the browser would still warn about unsaved
   * changes before a reload.
   */
  private discardChanges(): void {
    this.draft.update((draft) => draft && { before: draft.before, now: draft.before });
    this.otherChangeCount.set(0);
    this.squadBeforeChanges.set(undefined);
    this.teamData.set(this.savedSquad());
    this.editorVersion.update((turn) => turn + 1);
  }

  protected changeSiteData(changes: Partial<TeamSiteData>): void {
    this.draft.update((draft) => draft && { ...draft, now: { ...draft.now, ...changes } });
  }

  protected changeTeamPage(changes: Partial<TeamSitePage>): void {
    this.changeSiteData({ teamPage: { ...this.teamPage(), ...changes } });
  }

  /** Adds or removes a page of the team. A new calendar shows all types of events. */
  protected toggleTeamPage(page: 'hasCalendar' | 'hasNews' | 'hasSquad', isOn: boolean): void {
    const { teamCalendar = {} } = this.siteData() ?? {};
    const isNew = page === 'hasCalendar' && isOn && !this.eventTypes.some((kind) => teamCalendar[kind]);
    const all = { fixtures: true, results: true, training: true, social: true };
    this.changeSiteData({ [page]: isOn, ...(isNew && { teamCalendar: all }) });
  }

  protected changeFeed(field: keyof TeamSitePage, value: string): void {
    this.changeTeamPage({ [field]: value });
  }

  protected toggleEventType(kind: (typeof this.eventTypes)[number], isOn: boolean): void {
    this.changeSiteData({ teamCalendar: { ...this.siteData()?.teamCalendar, [kind]: isOn } });
  }

  /**
   * Adds the typed introduction to the unsaved changes. The first text also makes the introduction visible on the
   * website.
   */
  protected changeIntro(): void {
    const introText = this.introEditor()?.getHtml() ?? '';
    this.lastTypedIntro = introText;
    this.changeTeamPage({ introText, ...(introText && !this.teamPage().introText && { showIntro: true }) });
  }

  /**
   * Saves the changes. Anything that was changed during the request, or that the server refused, is saved next time.
   */
  protected readonly save = new Task(async () => {
    if (!(await this.labels.refreshLabels())) return;

    const [label, site, squad, marks] = [
      this.team(),
      this.siteData(),
      this.teamData(),
      this.otherChangeCount(),
    ];
    if (!label || !site) return;

    const now = Date.now();
    const { contactLabelId, sitesData: before = {} } = label;
    const arranged = squad?.length ? squadInfo(squad) : undefined;
    const line = { before: this.squadBeforeChanges(), theirs: this.getSavedSquadEntries() };
    const lineUp = arranged && mergeChanges(line.before, arranged, line.theirs);
    const sitesData: TeamSiteData = {
      ...completeSite(site),
      editedTimestamp: now,
      ...(lineUp && { squadData: { lastUpdated: now, squadInfo: lineUp } }),
    };
    const contest = this.draft()?.contest;
    this.lastSentData = sitesData;
    const saved = await this.labels.updateContactLabel({ contactLabelId, sitesData }, { sitesData: before });
    if (!saved) return;

    if (contest || (line.before && hasConflict(line.before, arranged, line.theirs))) {
      const theirs = {
        ...(contest ? mergeChanges(contest.before, contest.theirs, sitesData) : sitesData),
        ...(arranged && {
          squadData: { lastUpdated: now, squadInfo: mergeChanges(line.before, line.theirs, arranged) },
        }),
      };
      const go = () => this.saveTheirChanges(contactLabelId, theirs, sitesData);
      void this.toasts.presentToast('website.overruled', undefined, {
        text: 'website.useTheirs',
        action: go,
      });
    }
    this.draft.update((draft) => draft && { ...draft, contest: undefined });
    if (this.otherChangeCount() === marks) {
      this.otherChangeCount.set(0);
      this.squadBeforeChanges.set(undefined);
    }
    if (label.sitesData?.public && !site.public && label.sitesData.lastPublishedTimestamp) {
      await this.unpublishTeam();
    }
  });

  private async saveTheirChanges(
    contactLabelId: number,
    theirs: TeamSiteData,
    mine: TeamSiteData,
  ): Promise<void> {
    const sitesData = { ...theirs, editedTimestamp: Date.now() };
    this.lastSentData = sitesData;
    await this.labels.updateContactLabel({ contactLabelId, sitesData }, { sitesData: mine });
  }

  /** Removes a hidden team from the published website immediately. */
  private async unpublishTeam(): Promise<void> {
    const isHidden = await this.publishing.publisher([routesFile()], false, true);
    if (isHidden) {
      await this.toasts.presentToast(`${textPrefix}.heading.nowHidden`);
    }
  }

  /** Publishes the saved version of the team. */
  protected readonly publish = new Task(async () => {
    const label = this.team();
    if (!label) return;
    await this.publishing.publishTeam(label, this.language.text(`${textPrefix}.task`, { name: label.name }));
  });

  protected preview(): void {
    this.generalUtils.openTab(liveAddress(this.clubs.getCurrentClub(), teamPath(this.contactLabelId())));
  }

  protected async uploadImage(): Promise<void> {
    const chosen = await this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: [],
        singleImage: true,
        allowVideo: false,
        saveButton: 'Done',
        heading: `${textPrefix}.teamImage`,
        purpose: 'teamimage',
        tags: [this.team()?.name ?? ''],
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    if (chosen?.[0]) {
      await this.readNSave.run(chosen[0].imgUrl);
    }
  }

  protected async setheaderImage(files: FileList): Promise<void> {
    const image = await this.images.setImage({ files }, 'teamimage', [this.team()?.name ?? '']);
    if (image) {
      await this.readNSave.run(image.imgUrl);
    }
  }

  protected readonly readNSave = new Task(async (imgUrl: string) => {
    const data = await this.images.toDataUrl(toMediaUrl(imgUrl));
    if (!data) return void this.toasts.presentToast('website.notSaved');

    const imageUrl = await this.delivery.uploadTeamImage(
      this.contactLabelId(),
      await toPhoto(data),
      UPLOAD_WAIT_MS,
    );
    const label = this.team();
    if (!imageUrl || !label) return;

    this.markChanges();
    // Update only the picture, because the other changes aren't saved yet.
    await this.labels.mergeContactLabels([{ ...label, imageUrl }]);
  });

  protected readonly newArticle = new Task(async () => {
    const label = this.team();
    if (!label) return;

    const named = await this.modals.open(
      createPage,
      { clearPage: true, createNews: true, currentClub: this.clubs.getCurrentClub() },
      { id: 'create-page', cssClass: 'add-menu-items' },
    );
    if (!named) return;

    const tags = [fixedTag('News'), fixedTag('Article'), { ...teamTag(label), type: 'team' }];
    const page = { ...named, data: { ...named.data, tags, isDraft: true } };
    const webPage = await this.pages.savePage(page, named);
    if (webPage) {
      await this.editArticle(webPage);
    } else {
      await this.toasts.presentAtBottom('website.create.failed');
    }
  });

  protected async editArticle(webPage: SitePage): Promise<void> {
    await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
  }

  protected memberOf({ userAccountId }: BlockContact) {
    this.loadedMembers();
    return this.addressBook.getContactSync(userAccountId);
  }

  protected readonly nameOf = fullName;
  protected readonly status = teamStatus;

  protected async editContactsModal(): Promise<void> {
    const contactList = this.teamPage().contacts ?? [];
    const look = { id: 'edit-contacts', cssClass: 'edit-contacts', backdropDismiss: false };
    const contacts = await this.modals.open(contactsBlock, { contactList }, look);
    if (contacts) {
      this.changeTeamPage({ contacts });
    }
  }

  protected deleteContact(userAccountId: number): void {
    this.changeTeamPage({
      contacts: this.teamPage().contacts?.filter((entry) => entry.userAccountId !== userAccountId),
    });
  }

  protected async editSessionsModal(): Promise<void> {
    const label = this.team();
    if (!label) return;

    const data = { ...label, sitesData: this.siteData() };
    const look = { id: 'edit-session', cssClass: 'edit-session', backdropDismiss: false };
    const result = await this.modals.open(editSessions, { data }, look);
    if (!result?.hasChanges) return;

    const { trainingTimes } = result;
    const isFirst = !!trainingTimes.length && !this.teamPage().trainingTimes?.length;
    this.changeTeamPage({ trainingTimes, ...(isFirst && { showTraining: true }) });
  }

  protected deleteSession(index: number): void {
    this.changeTeamPage({ trainingTimes: this.teamPage().trainingTimes?.filter((_, at) => at !== index) });
  }

  /** For example "Tuesday @ 18:00 | Main pitch, Team training" */
  protected describeSession({ dayOfWeek, time, venue, sessionName }: TrainingTime): string {
    const day = dayOfWeek && this.language.text(`website.sessions.${dayOfWeek}`);
    const line = [day, time && `@ ${time}`, venue && `| ${venue}`].filter(Boolean).join(' ');
    return [line, sessionName].filter(Boolean).join(', ');
  }

  protected async organiseSquad(): Promise<void> {
    const look = { ...sidePanel, id: 'organise-squad', backdropDismiss: false };
    const before = this.getSavedSquadEntries();
    const organised = await this.modals.open(organiseSquad, { teamData: this.teamData() ?? [] }, look);
    if (organised) {
      this.changeSquad(organised, before);
    }
  }

  /** Adds all remaining members after a confirmation, because families may not want their children to be shown. */
  protected async addAllToSquad(): Promise<void> {
    const texts = ['website.squad.addAll', 'website.squad.addAllMore', 'website.squad.add'] as const;
    if (await this.alerts.confirm(...texts)) this.addToSquad(this.membersOutsideSquad());
  }

  protected addToSquad(people: readonly SquadPerson[]): void {
    this.changeSquad([...(this.teamData() ?? []), ...people], this.getSavedSquadEntries());
  }

  /** The saved squad, or the default squad with all members of the team. */
  private getSavedSquadEntries(): SquadEntry[] {
    const stored = this.savedSquadEntries();
    return stored.length ? stored : squadInfo(this.savedSquad() ?? []);
  }

  private changeSquad(squad: SquadPerson[], before: SquadEntry[]): void {
    this.squadBeforeChanges.update((known) => known ?? before);
    this.markChanges();
    this.teamData.set(squad);
  }

  protected async resetConfirm(): Promise<void> {
    const sure = await this.alerts.confirm('website.squad.reset', 'website.squad.resetMore', 'website.reset');
    if (sure) {
      await this.resetSquadData.run();
    }
  }

  /** Replaces the squad with all current members of the team, sorted by name. */
  protected readonly resetSquadData = new Task(async () => {
    const before = this.getSavedSquadEntries();
    const people = await this.teamMembersService.of(this.contactLabelId(), this.savedSquadEntries());
    this.teamMembers.set(people);
    this.changeSquad(squadOf(people.values(), this.contactLabelId()).squad, before);
  });

  private markChanges(): void {
    this.otherChangeCount.update((marks) => marks + 1);
  }
}

const articleTime = ({ data, editedTimestamp }: SitePage) => data.createdTimestamp ?? editedTimestamp;

/** Converts other formats, such as SVG, into a photo. */
async function toPhoto(data: string): Promise<string> {
  if (/^data:image\/(png|jpeg)/.test(data)) return data;

  const image = new Image();
  image.src = data;
  await image.decode();
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  return canvas.toDataURL('image/jpeg', 0.9);
}
