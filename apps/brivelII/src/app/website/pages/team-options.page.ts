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
const feeds = [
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

type Everybody = ReturnType<typeof squadOf> & { people: ReadonlyMap<number, Contact> };

/** A conflict: the original data, and what somebody else has changed in the meantime. */
interface Contest<T> {
  before: T;
  theirs: T;
}

/** How long the person has to wait for the upload of the picture. A large one continues in the background. */
const HOLD = 5000;
const texts = 'website.teamsPage.teamsOptionsPage';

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
  private readonly members = inject(TeamMembersService);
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
  protected readonly texts = texts;
  protected readonly tabs = tabs;
  protected readonly feeds = feeds;
  protected readonly Tab = TeamPageTab;
  protected readonly activeTab = signal(TeamPageTab.HOME);
  protected readonly tab = computed(() => tabs[this.activeTab()]);
  protected readonly kinds = ['fixtures', 'results', 'training', 'social'] as const;

  protected readonly allLabels = toSignal(this.labels.currentContactLabels);
  /** The saved version of the team. */
  protected readonly label = computed(() =>
    this.allLabels()?.find((one) => one.contactLabelId === this.contactLabelId() && isLive(one)),
  );

  /** The version that was last saved here. */
  private sent?: TeamSiteData;
  /** The person's changes, merged with those that others save in the meantime. `contest` contains conflicts. */
  private readonly draft = linkedSignal<
    ContactLabel | undefined,
    { before: TeamSiteData; now: TeamSiteData; contest?: Contest<TeamSiteData> } | undefined
  >({
    source: this.label,
    computation: (label, last) => {
      if (!label) return last?.value;

      const latest = siteOf(label);
      const isSameTeam = last?.source?.contactLabelId === label.contactLabelId;
      if (!last?.value || !isSameTeam) return { before: latest, now: latest };

      const { before, now } = last.value;
      const isContested = [before, this.sent ?? before].every((known) => hasConflict(known, now, latest));
      const known = last.value.contest;
      const contest = isContested ? { before: known?.before ?? before, theirs: latest } : known;
      return { before: latest, now: mergeChanges(before, now, latest), contest };
    },
  });
  protected readonly site = computed(() => this.draft()?.now);
  protected readonly home = computed((): TeamSitePage => this.site()?.teamPage ?? {});
  /** Counts changes that aren't part of the draft, such as the picture and the squad. */
  private readonly marks = signal(0);
  protected readonly hasChanges = computed(() => {
    const draft = this.draft();
    return this.marks() > 0 || (!!draft && !isDeepEqual(draft.before, draft.now));
  });

  private readonly siteSettings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly menu = toSignal(inject(WebMenuService).getViewMenu());
  /** True if the published team is missing in the website's menu, where visitors would find it. */
  protected readonly isBesideMenu = computed(() => {
    const { public: isPublic, lastPublishedTimestamp } = this.label()?.sitesData ?? {};
    const items = this.menu()?.mainMenu;
    return (
      !!isPublic && !!lastPublishedTimestamp && !!items && !leadsTo(items, teamPath(this.contactLabelId()))
    );
  });
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly headerImage = computed(() => {
    const own = this.label()?.imageUrl;
    const source =
      (typeof own === 'string' && own) || this.siteSettings()?.defaultHeaderImage || this.club().bannerImage;
    return source ? toSafeImageUrl(source) : '';
  });

  /** Changing this number resets the editor of the introduction. */
  protected readonly turn = signal(0);
  /** The text that was last typed here. */
  private introduction = '';
  /**
   * The initial text of the editor. It is updated when the editor opens, and when somebody else has changed the text.
   */
  protected readonly introText = linkedSignal<{ shown: string; text: string }, string>({
    source: () => ({ shown: `${this.activeTab()} ${this.turn()}`, text: this.home().introText ?? '' }),
    computation: ({ shown, text }, last) =>
      last?.source.shown === shown && text === this.introduction ? last.value : text,
  });
  private readonly intro = viewChild(RichTextComponent);

  private readonly known = toSignal(this.addressBook.viewAddressBook);

  private readonly allPages = toSignal(this.pages.getViewAllPages());
  /** The articles about the team, with the latest first. Undefined until they are loaded. */
  protected readonly filteredArticles = computed(() =>
    this.allPages()
      ?.filter(
        ({ template, data }) =>
          ['News article', 'News'].includes(template) &&
          data.tags?.some(({ tagDataId }) => tagDataId === this.contactLabelId()),
      )
      .sort((one, other) => timeOf(other) - timeOf(one)),
  );

  private readonly storedSquad = computed(() => this.label()?.sitesData?.squadData?.squadInfo ?? []);
  /** The ids of the members in the squad as a text, so that they are only loaded again if somebody new is in it. */
  private readonly wanted = computed(() => {
    const ids = this.storedSquad().flatMap(({ userAccountId }) => userAccountId ?? []);
    return this.label() && [this.contactLabelId(), ...ids.sort((one, other) => one - other)].join();
  });
  protected readonly people = resource({
    params: this.wanted,
    loader: () => this.members.of(this.contactLabelId(), this.storedSquad()),
  });
  private readonly everybody = computed((): Everybody | undefined => {
    const people = this.people.hasValue() ? this.people.value() : undefined;
    return people && { people, ...squadOf(people.values(), this.contactLabelId()) };
  });
  /** The squad before the person's changes, which is needed to merge other people's changes. */
  private readonly squadBefore = signal<SquadEntry[] | undefined>(undefined);
  /** The saved squad. If there is none or nobody in it is left, it contains all members of the team. */
  private readonly storedTeam = computed((): SquadPerson[] | undefined => {
    const all = this.everybody();
    const known = all && storedSquad(this.storedSquad(), all.people);
    return known?.length ? known : all?.squad;
  });
  /** The squad in its current order. */
  protected readonly teamData = linkedSignal<SquadPerson[] | undefined, SquadPerson[] | undefined>({
    source: this.storedTeam,
    computation: (stored, last) => (last?.value && this.squadBefore() ? last.value : stored),
  });
  protected readonly excludedTeamData = computed((): SquadPerson[] => {
    const excluded = this.everybody()?.excluded ?? [];
    const subtitle = this.language.text('website.squad.excluded');
    return excluded.length ? [{ subtitle }, ...excluded] : [];
  });
  /** Members of the team who aren't in the squad, because they joined later or were removed from it. */
  protected readonly besideSquad = computed((): SquadPerson[] => {
    const shown = this.teamData();
    const ids = new Set(shown?.map(({ userAccountId }) => userAccountId));
    const all = shown ? this.everybody()?.squad : [];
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
    this.turn.update((turn) => turn + 1);
  }

  async canDeactivate(): Promise<boolean> {
    if (!this.hasChanges()) return true;
    const leaves = await this.alerts.confirmDiscard();
    if (leaves) {
      this.giveUp();
    }
    return leaves;
  }

  /**
   * Discards all changes. This page can stay open in the background, where it would ask for confirmation before a
   * reload.
   */
  private giveUp(): void {
    this.draft.update((draft) => draft && { before: draft.before, now: draft.before });
    this.marks.set(0);
    this.squadBefore.set(undefined);
    this.teamData.set(this.storedTeam());
    this.turn.update((turn) => turn + 1);
  }

  protected change(changes: Partial<TeamSiteData>): void {
    this.draft.update((draft) => draft && { ...draft, now: { ...draft.now, ...changes } });
  }

  protected changeHome(changes: Partial<TeamSitePage>): void {
    this.change({ teamPage: { ...this.home(), ...changes } });
  }

  /** Adds or removes a page of the team. A new calendar shows all types of events. */
  protected changePage(page: 'hasCalendar' | 'hasNews' | 'hasSquad', isOn: boolean): void {
    const { teamCalendar = {} } = this.site() ?? {};
    const isNew = page === 'hasCalendar' && isOn && !this.kinds.some((kind) => teamCalendar[kind]);
    const all = { fixtures: true, results: true, training: true, social: true };
    this.change({ [page]: isOn, ...(isNew && { teamCalendar: all }) });
  }

  protected changeFeed(field: keyof TeamSitePage, value: string): void {
    this.changeHome({ [field]: value });
  }

  protected changeCalendar(kind: (typeof this.kinds)[number], isOn: boolean): void {
    this.change({ teamCalendar: { ...this.site()?.teamCalendar, [kind]: isOn } });
  }

  /** Saves the introduction. When the person starts to write one, it is also switched on. */
  protected typeIntro(): void {
    const introText = this.intro()?.getHtml() ?? '';
    this.introduction = introText;
    this.changeHome({ introText, ...(introText && !this.home().introText && { showIntro: true }) });
  }

  /**
   * Saves the changes. Anything that was changed during the request, or that the server refused, is saved next time.
   */
  protected readonly save = new Task(async () => {
    if (!(await this.labels.refreshLabels())) return;

    const [label, site, squad, marks] = [this.label(), this.site(), this.teamData(), this.marks()];
    if (!label || !site) return;

    const now = Date.now();
    const { contactLabelId, sitesData: before = {} } = label;
    const arranged = squad?.length ? squadInfo(squad) : undefined;
    const line = { before: this.squadBefore(), theirs: this.squadNow() };
    const lineUp = arranged && mergeChanges(line.before, arranged, line.theirs);
    const sitesData: TeamSiteData = {
      ...completeSite(site),
      editedTimestamp: now,
      ...(lineUp && { squadData: { lastUpdated: now, squadInfo: lineUp } }),
    };
    const contest = this.draft()?.contest;
    this.sent = sitesData;
    const saved = await this.labels.updateContactLabel({ contactLabelId, sitesData }, { sitesData: before });
    if (!saved) return;

    if (contest || (line.before && hasConflict(line.before, arranged, line.theirs))) {
      const theirs = {
        ...(contest ? mergeChanges(contest.before, contest.theirs, sitesData) : sitesData),
        ...(arranged && {
          squadData: { lastUpdated: now, squadInfo: mergeChanges(line.before, line.theirs, arranged) },
        }),
      };
      const go = () => this.useTheirs(contactLabelId, theirs, sitesData);
      void this.toasts.presentToast('website.overruled', undefined, {
        text: 'website.useTheirs',
        action: go,
      });
    }
    this.draft.update((draft) => draft && { ...draft, contest: undefined });
    if (this.marks() === marks) {
      this.marks.set(0);
      this.squadBefore.set(undefined);
    }
    if (label.sitesData?.public && !site.public && label.sitesData.lastPublishedTimestamp) {
      await this.hide();
    }
  });

  private async useTheirs(contactLabelId: number, theirs: TeamSiteData, mine: TeamSiteData): Promise<void> {
    const sitesData = { ...theirs, editedTimestamp: Date.now() };
    this.sent = sitesData;
    await this.labels.updateContactLabel({ contactLabelId, sitesData }, { sitesData: mine });
  }

  /** Removes a hidden team from the published website immediately. */
  private async hide(): Promise<void> {
    const isHidden = await this.publishing.publisher([routesFile()], false, true);
    if (isHidden) {
      await this.toasts.presentToast(`${texts}.heading.nowHidden`);
    }
  }

  /** Publishes the saved version of the team. */
  protected readonly publish = new Task(async () => {
    const label = this.label();
    if (!label) return;
    await this.publishing.publishTeam(label, this.language.text(`${texts}.task`, { name: label.name }));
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
        heading: `${texts}.teamImage`,
        purpose: 'teamimage',
        tags: [this.label()?.name ?? ''],
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    if (chosen?.[0]) {
      await this.readNSave.run(chosen[0].imgUrl);
    }
  }

  protected async setheaderImage(files: FileList): Promise<void> {
    const image = await this.images.setImage({ files }, 'teamimage', [this.label()?.name ?? '']);
    if (image) {
      await this.readNSave.run(image.imgUrl);
    }
  }

  protected readonly readNSave = new Task(async (imgUrl: string) => {
    const data = await this.images.toDataUrl(toMediaUrl(imgUrl));
    if (!data) return void this.toasts.presentToast('website.notSaved');

    const imageUrl = await this.delivery.uploadTeamImage(this.contactLabelId(), await asPhoto(data), HOLD);
    const label = this.label();
    if (!imageUrl || !label) return;

    this.markChanges();
    // Update only the picture, because the other changes aren't saved yet.
    await this.labels.mergeContactLabels([{ ...label, imageUrl }]);
  });

  protected readonly newArticle = new Task(async () => {
    const label = this.label();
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

  protected contactOf({ userAccountId }: BlockContact) {
    this.known();
    return this.addressBook.getContactSync(userAccountId);
  }

  protected readonly nameOf = fullName;
  protected readonly status = teamStatus;

  protected async editContactsModal(): Promise<void> {
    const contactList = this.home().contacts ?? [];
    const look = { id: 'edit-contacts', cssClass: 'edit-contacts', backdropDismiss: false };
    const contacts = await this.modals.open(contactsBlock, { contactList }, look);
    if (contacts) {
      this.changeHome({ contacts });
    }
  }

  protected deleteContact(userAccountId: number): void {
    this.changeHome({
      contacts: this.home().contacts?.filter((entry) => entry.userAccountId !== userAccountId),
    });
  }

  protected async editSessionsModal(): Promise<void> {
    const label = this.label();
    if (!label) return;

    const data = { ...label, sitesData: this.site() };
    const look = { id: 'edit-session', cssClass: 'edit-session', backdropDismiss: false };
    const result = await this.modals.open(editSessions, { data }, look);
    if (!result?.hasChanges) return;

    const { trainingTimes } = result;
    const isFirst = !!trainingTimes.length && !this.home().trainingTimes?.length;
    this.changeHome({ trainingTimes, ...(isFirst && { showTraining: true }) });
  }

  protected deleteSession(index: number): void {
    this.changeHome({ trainingTimes: this.home().trainingTimes?.filter((_, at) => at !== index) });
  }

  /** For example "Tuesday @ 18:00 | Main pitch, Team training" */
  protected lineOf({ dayOfWeek, time, venue, sessionName }: TrainingTime): string {
    const day = dayOfWeek && this.language.text(`website.sessions.${dayOfWeek}`);
    const line = [day, time && `@ ${time}`, venue && `| ${venue}`].filter(Boolean).join(' ');
    return [line, sessionName].filter(Boolean).join(', ');
  }

  protected async organiseSquad(): Promise<void> {
    const look = { ...sidePanel, id: 'organise-squad', backdropDismiss: false };
    const before = this.squadNow();
    const organised = await this.modals.open(organiseSquad, { teamData: this.teamData() ?? [] }, look);
    if (organised) {
      this.arrange(organised, before);
    }
  }

  /** Adds all remaining members after a confirmation, because families may not want their children to be shown. */
  protected async addAllToSquad(): Promise<void> {
    const texts = ['website.squad.addAll', 'website.squad.addAllMore', 'website.squad.add'] as const;
    if (await this.alerts.confirm(...texts)) this.addToSquad(this.besideSquad());
  }

  protected addToSquad(people: readonly SquadPerson[]): void {
    this.arrange([...(this.teamData() ?? []), ...people], this.squadNow());
  }

  /** The saved squad, or the default one. */
  private squadNow(): SquadEntry[] {
    const stored = this.storedSquad();
    return stored.length ? stored : squadInfo(this.storedTeam() ?? []);
  }

  private arrange(squad: SquadPerson[], before: SquadEntry[]): void {
    this.squadBefore.update((known) => known ?? before);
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
    const before = this.squadNow();
    const people = await this.members.of(this.contactLabelId(), this.storedSquad());
    this.people.set(people);
    this.arrange(squadOf(people.values(), this.contactLabelId()).squad, before);
  });

  private markChanges(): void {
    this.marks.update((marks) => marks + 1);
  }
}

const timeOf = ({ data, editedTimestamp }: SitePage) => data.createdTimestamp ?? editedTimestamp;

/** Converts other formats, such as SVG, into a photo. */
async function asPhoto(data: string): Promise<string> {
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
