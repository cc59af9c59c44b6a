import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  numberAttribute,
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
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName, isLive } from '@common/members';
import { hasConflict, isDeepEqual, mergeChanges } from '@common/merge-changes';
import type { ContactLabel, TeamSiteData, TeamSitePage, TrainingTime } from '@common/wire/contacts';
import type { BlockContact, SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { SiteSwitchComponent } from '../components/site-switch.component';
import { SquadSheetComponent } from '../components/squad-sheet.component';
import { hasLinkTo } from '../data/menu-tree';
import { PasteCleanService } from '../data/paste-clean.service';
import { createRoutesFileTask, teamPath } from '../data/publish-routes';
import { PublishService } from '../data/publish.service';
import { publicPageUrl } from '../data/site-links';
import { SiteMembersService } from '../data/site-members.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { SquadDraft, type SquadVersions } from '../data/squad-draft';
import { teamSiteSettings, teamSiteStatus, withTeamSiteDefaults } from '../data/team-site';
import { WebImagesService } from '../data/web-images.service';
import { WebMenuService } from '../data/web-menu.service';
import { createBuiltInTag, createTeamTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { contactsBlock, createPage, editSessions, pageEditor, siteImageLibrary } from '../website.screens';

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

/** Two versions of the team's data: before this person's changes, and as somebody else has saved it in the meantime. */
interface Conflict {
  before: TeamSiteData;
  theirs: TeamSiteData;
}

interface Draft {
  /** The latest data on the server. */
  saved: TeamSiteData;
  /** The latest data on the server, with this person's changes. */
  edited: TeamSiteData;
  /** Set if somebody else has changed the same data as this person. */
  conflict?: Conflict;
}

/** How long the person waits for the upload of a picture. After that, the upload continues in the background. */
const UPLOAD_WAIT_MS = 5000;
const JPEG_QUALITY = 0.9;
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
  private readonly modals = inject(ModalService);
  protected readonly siteMembers = inject(SiteMembersService);
  protected readonly webPages = inject(WebPagesService);
  protected readonly pasting = inject(PasteCleanService);
  private readonly publishing = inject(PublishService);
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
    this.allLabels()?.find((label) => label.contactLabelId === this.contactLabelId() && isLive(label)),
  );

  /** The squad, which is saved together with the other data of the team. */
  protected readonly squad = new SquadDraft(this.team, () => this.markChanges());

  /** The team's data that this page has last sent to the server. */
  private lastSentData?: TeamSiteData;
  /** The person's changes, merged with those that others save in the meantime. */
  private readonly draft = linkedSignal<ContactLabel | undefined, Draft | undefined>({
    source: this.team,
    computation: (team, previous) => {
      const previousDraft = previous?.value;
      if (!team) return previousDraft;

      const savedData = teamSiteSettings(team);
      const isSameTeam = previous?.source?.contactLabelId === team.contactLabelId;
      if (!previousDraft || !isSameTeam) return { saved: savedData, edited: savedData };
      return this.mergeSavedData(previousDraft, savedData);
    },
  });
  protected readonly siteData = computed(() => this.draft()?.edited);
  protected readonly teamPage = computed((): TeamSitePage => this.siteData()?.teamPage ?? {});
  /** Counts changes that aren't part of the draft, such as the picture and the squad. */
  private readonly otherChangeCount = signal(0);
  protected readonly hasChanges = computed(() => {
    const draft = this.draft();
    const hasDraftChanges = !!draft && !isDeepEqual(draft.saved, draft.edited);
    return hasDraftChanges || this.otherChangeCount() > 0;
  });

  private readonly siteSettings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly menu = toSignal(inject(WebMenuService).getViewMenu());
  /** True if the published team is missing in the website's menu, where visitors would find it. */
  protected readonly isMissingInMenu = computed(() => {
    const { public: isPublic, lastPublishedTimestamp } = this.team()?.sitesData ?? {};
    const isPublished = !!isPublic && !!lastPublishedTimestamp;
    const menuEntries = this.menu()?.mainMenu;
    if (!isPublished || !menuEntries) return false;
    return !hasLinkTo(menuEntries, teamPath(this.contactLabelId()));
  });
  private readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly headerImage = computed(() => {
    const teamImage = this.team()?.imageUrl;
    const teamImageUrl = typeof teamImage === 'string' ? teamImage : '';
    const imageUrl = teamImageUrl || this.siteSettings()?.defaultHeaderImage || this.club().bannerImage;
    return imageUrl ? toSafeImageUrl(imageUrl) : '';
  });

  /** Changing this number resets the editor of the introduction. */
  protected readonly editorVersion = signal(0);
  /** The introduction that the person has last typed. */
  private lastTypedIntro = '';
  /**
   * The initial text in the editor of the introduction. It is updated when the editor opens, and when somebody else has
   * changed the introduction.
   */
  protected readonly introText = linkedSignal<{ editorId: string; currentIntro: string }, string>({
    source: () => ({
      editorId: `${this.activeTab()} ${this.editorVersion()}`,
      currentIntro: this.teamPage().introText ?? '',
    }),
    computation: ({ editorId, currentIntro }, previous) => {
      const isSameEditor = previous?.source.editorId === editorId;
      const wasTypedHere = currentIntro === this.lastTypedIntro;
      return isSameEditor && wasTypedHere ? previous.value : currentIntro;
    },
  });
  private readonly introEditor = viewChild(RichTextComponent);

  /** `memberOf()` reads this signal, so that names and pictures appear as soon as the members are loaded. */
  private readonly updateOnNewMembers = toSignal(this.addressBook.viewAddressBook);

  private readonly allPages = toSignal(this.webPages.getViewAllPages());
  /** The articles about the team, with the latest first. Undefined until they are loaded. */
  protected readonly filteredArticles = computed(() => {
    const teamArticles = this.allPages()?.filter((page) => this.isTeamArticle(page));
    return teamArticles?.sort((article, otherArticle) => articleTime(otherArticle) - articleTime(article));
  });

  constructor() {
    guardUnsavedChanges(this.hasChanges);
  }

  /** Merges the person's changes with newer data from the server, and remembers conflicts between the two. */
  private mergeSavedData({ saved, edited, conflict }: Draft, newData: TeamSiteData): Draft {
    const lastSentData = this.lastSentData ?? saved;
    const hasNewConflict = hasConflict(saved, edited, newData) && hasConflict(lastSentData, edited, newData);
    const newConflict = { before: conflict?.before ?? saved, theirs: newData };
    return {
      saved: newData,
      edited: mergeChanges(saved, edited, newData),
      conflict: hasNewConflict ? newConflict : conflict,
    };
  }

  private isTeamArticle({ template, data }: SitePage): boolean {
    const isArticle = ['News article', 'News'].includes(template);
    const hasTeamTag = !!data.tags?.some(({ tagDataId }) => tagDataId === this.contactLabelId());
    return isArticle && hasTeamTag;
  }

  protected openTab(tab: TeamPageTab): void {
    this.activeTab.set(tab);
    this.resetIntroEditor();
  }

  /** Creates the editor of the introduction again, with the latest text. */
  private resetIntroEditor(): void {
    this.editorVersion.update((version) => version + 1);
  }

  async canDeactivate(): Promise<boolean> {
    if (!this.hasChanges()) return true;

    const canDiscard = await this.alerts.confirmDiscard();
    if (canDiscard) {
      this.discardChanges();
    }
    return canDiscard;
  }

  /**
   * Discards all changes. Otherwise, the browser would warn about them before a reload, because this page can stay open
   * in the background.
   */
  private discardChanges(): void {
    this.draft.update((draft) => (draft ? { saved: draft.saved, edited: draft.saved } : undefined));
    this.otherChangeCount.set(0);
    this.squad.reset();
    this.resetIntroEditor();
  }

  protected changeSiteData(changes: Partial<TeamSiteData>): void {
    this.draft.update((draft) => {
      if (!draft) return undefined;
      return { ...draft, edited: { ...draft.edited, ...changes } };
    });
  }

  protected changeTeamPage(changes: Partial<TeamSitePage>): void {
    this.changeSiteData({ teamPage: { ...this.teamPage(), ...changes } });
  }

  /** Adds or removes a page of the team. A new calendar shows all types of events. */
  protected toggleTeamPage(page: 'hasCalendar' | 'hasNews' | 'hasSquad', isOn: boolean): void {
    const changes: Partial<TeamSiteData> = { [page]: isOn };
    const { teamCalendar = {} } = this.siteData() ?? {};
    const showsEvents = this.eventTypes.some((eventType) => teamCalendar[eventType]);
    const isNewCalendar = page === 'hasCalendar' && isOn && !showsEvents;
    if (isNewCalendar) {
      changes.teamCalendar = { fixtures: true, results: true, training: true, social: true };
    }
    this.changeSiteData(changes);
  }

  protected changeFeed(field: keyof TeamSitePage, value: string): void {
    this.changeTeamPage({ [field]: value });
  }

  protected toggleEventType(eventType: (typeof this.eventTypes)[number], isOn: boolean): void {
    const teamCalendar = { ...this.siteData()?.teamCalendar, [eventType]: isOn };
    this.changeSiteData({ teamCalendar });
  }

  /**
   * Adds the typed introduction to the unsaved changes. The first text also makes the introduction visible on the
   * website.
   */
  protected changeIntro(): void {
    const introText = this.introEditor()?.getHtml() ?? '';
    this.lastTypedIntro = introText;
    const isFirstText = !!introText && !this.teamPage().introText;
    const changes: Partial<TeamSitePage> = { introText };
    if (isFirstText) {
      changes.showIntro = true;
    }
    this.changeTeamPage(changes);
  }

  /**
   * Saves the changes. Anything that was changed during the request, or that the server refused, is saved next time.
   */
  protected readonly save = new Task(async () => {
    const isTeamUpToDate = await this.labels.refreshLabels();
    const team = this.team();
    const siteData = this.siteData();
    if (!isTeamUpToDate || !team || !siteData) return;

    const changeCount = this.otherChangeCount();
    const conflict = this.draft()?.conflict;
    const squad = this.squad.getSquadVersions();
    const newData: TeamSiteData = { ...withTeamSiteDefaults(siteData), editedTimestamp: Date.now() };
    if (squad.mine) {
      const squadInfo = mergeChanges(squad.before, squad.mine, squad.theirs);
      newData.squadData = { lastUpdated: Date.now(), squadInfo };
    }
    const isSaved = await this.sendData(team.contactLabelId, newData, team.sitesData);
    if (!isSaved) return;

    const hasSquadConflict = !!squad.before && hasConflict(squad.before, squad.mine, squad.theirs);
    if (conflict || hasSquadConflict) {
      const theirData = preferTheirChanges(newData, squad, conflict);
      this.offerTheirChanges(team.contactLabelId, newData, theirData);
    }
    this.markAsSaved(changeCount);
    const wasPublished = !!team.sitesData?.public && !!team.sitesData.lastPublishedTimestamp;
    if (wasPublished && !siteData.public) {
      await this.unpublishTeam();
    }
  });

  private sendData(
    contactLabelId: number,
    newData: TeamSiteData,
    previousData: TeamSiteData = {},
  ): ReturnType<ContactLabelService['updateContactLabel']> {
    this.lastSentData = newData;
    return this.labels.updateContactLabel(
      { contactLabelId, sitesData: newData },
      { sitesData: previousData },
    );
  }

  /**
   * Tells the person that their changes have replaced those of somebody else, with a button to restore the other
   * version.
   */
  private offerTheirChanges(contactLabelId: number, savedData: TeamSiteData, theirData: TeamSiteData): void {
    void this.toasts.presentToast('website.overruled', undefined, {
      text: 'website.useTheirs',
      action: async () => {
        await this.sendData(contactLabelId, { ...theirData, editedTimestamp: Date.now() }, savedData);
      },
    });
  }

  /** Marks everything as saved, unless there were further changes during the request. */
  private markAsSaved(savedChangeCount: number): void {
    this.draft.update((draft) => (draft ? { ...draft, conflict: undefined } : undefined));
    const hasNewerChanges = this.otherChangeCount() !== savedChangeCount;
    if (!hasNewerChanges) {
      this.otherChangeCount.set(0);
      this.squad.markAsSaved();
    }
  }

  /** Removes a hidden team from the published website immediately. */
  private async unpublishTeam(): Promise<void> {
    const isUnpublished = await this.publishing.publisher([createRoutesFileTask()], false, { isQuiet: true });
    if (isUnpublished) {
      await this.toasts.presentToast(`${textPrefix}.heading.nowHidden`);
    }
  }

  /** Publishes the saved version of the team. */
  protected readonly publish = new Task(async () => {
    const team = this.team();
    if (!team) return;
    const taskTitle = this.language.text(`${textPrefix}.task`, { name: team.name });
    await this.publishing.publishTeam(team, taskTitle);
  });

  protected preview(): void {
    const url = publicPageUrl(this.clubs.getCurrentClub(), teamPath(this.contactLabelId()));
    this.generalUtils.openTab(url);
  }

  protected async uploadImage(): Promise<void> {
    const inputs = {
      imageBlockData: [],
      singleImage: true,
      allowVideo: false,
      saveButton: 'Done',
      heading: `${textPrefix}.teamImage`,
      purpose: 'teamimage',
      tags: [this.team()?.name ?? ''],
    };
    const modalStyle = { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false };
    const selectedImages = await this.modals.open(siteImageLibrary, inputs, modalStyle);
    const image = selectedImages?.[0];
    if (image) {
      await this.readNSave.run(image.imgUrl);
    }
  }

  protected async setheaderImage(files: FileList): Promise<void> {
    const tags = [this.team()?.name ?? ''];
    const image = await this.images.setImage({ files }, 'teamimage', tags);
    if (image) {
      await this.readNSave.run(image.imgUrl);
    }
  }

  protected readonly readNSave = new Task(async (imgUrl: string) => {
    const imageData = await this.images.toDataUrl(toMediaUrl(imgUrl));
    if (!imageData) {
      void this.toasts.presentToast('website.notSaved');
      return;
    }

    const teamId = this.contactLabelId();
    const photo = await toPhoto(imageData);
    const imageUrl = await this.delivery.uploadTeamImage(teamId, photo, UPLOAD_WAIT_MS);
    const team = this.team();
    if (!imageUrl || !team) return;

    this.markChanges();
    // Update only the picture, because the other changes aren't saved yet.
    await this.labels.mergeContactLabels([{ ...team, imageUrl }]);
  });

  protected readonly newArticle = new Task(async () => {
    const team = this.team();
    if (!team) return;

    const inputs = { clearPage: true, createNews: true, currentClub: this.clubs.getCurrentClub() };
    const modalStyle = { id: 'create-page', cssClass: 'add-menu-items' };
    const createdPage = await this.modals.open(createPage, inputs, modalStyle);
    if (!createdPage) return;

    const tags = [
      createBuiltInTag('News'),
      createBuiltInTag('Article'),
      { ...createTeamTag(team), type: 'team' },
    ];
    const article = { ...createdPage, data: { ...createdPage.data, tags, isDraft: true } };
    const savedArticle = await this.webPages.savePage(article, createdPage);
    if (savedArticle) {
      await this.editArticle(savedArticle);
    } else {
      await this.toasts.presentAtBottom('website.create.failed');
    }
  });

  protected async editArticle(webPage: SitePage): Promise<void> {
    await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
  }

  protected memberOf({ userAccountId }: BlockContact) {
    this.updateOnNewMembers();
    return this.addressBook.getContactSync(userAccountId);
  }

  protected readonly nameOf = fullName;
  protected readonly status = teamSiteStatus;

  protected async editContactsModal(): Promise<void> {
    const contactList = this.teamPage().contacts ?? [];
    const modalStyle = { id: 'edit-contacts', cssClass: 'edit-contacts', backdropDismiss: false };
    const contacts = await this.modals.open(contactsBlock, { contactList }, modalStyle);
    if (contacts) {
      this.changeTeamPage({ contacts });
    }
  }

  protected deleteContact(deletedId: number): void {
    const contacts = this.teamPage().contacts?.filter(({ userAccountId }) => userAccountId !== deletedId);
    this.changeTeamPage({ contacts });
  }

  protected async editSessionsModal(): Promise<void> {
    const team = this.team();
    if (!team) return;

    const inputs = { data: { ...team, sitesData: this.siteData() } };
    const modalStyle = { id: 'edit-session', cssClass: 'edit-session', backdropDismiss: false };
    const result = await this.modals.open(editSessions, inputs, modalStyle);
    if (!result?.hasChanges) return;

    const { trainingTimes } = result;
    const hadSessions = !!this.teamPage().trainingTimes?.length;
    const changes: Partial<TeamSitePage> = { trainingTimes };
    if (trainingTimes.length && !hadSessions) {
      changes.showTraining = true;
    }
    this.changeTeamPage(changes);
  }

  protected deleteSession(deletedIndex: number): void {
    const sessions = this.teamPage().trainingTimes;
    const trainingTimes = sessions?.filter((_session, index) => index !== deletedIndex);
    this.changeTeamPage({ trainingTimes });
  }

  /** For example "Tuesday @ 18:00 | Main pitch, Team training" */
  protected describeSession({ dayOfWeek, time, venue, sessionName }: TrainingTime): string {
    const dayName = dayOfWeek ? this.language.text(`website.sessions.${dayOfWeek}`) : '';
    const startTime = time ? `@ ${time}` : '';
    const location = venue ? `| ${venue}` : '';
    const timeAndLocation = [dayName, startTime, location].filter(Boolean).join(' ');
    return [timeAndLocation, sessionName].filter(Boolean).join(', ');
  }

  private markChanges(): void {
    this.otherChangeCount.update((count) => count + 1);
  }
}

const articleTime = ({ data, editedTimestamp }: SitePage) => data.createdTimestamp ?? editedTimestamp;

/** Converts a picture in another format, such as SVG, into a JPEG. */
async function toPhoto(imageData: string): Promise<string> {
  const isPhoto = /^data:image\/(png|jpeg)/.test(imageData);
  if (isPhoto) return imageData;

  const image = new Image();
  image.src = imageData;
  await image.decode();
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  const context = canvas.getContext('2d');
  if (context) {
    // A JPEG has no transparent parts. Without a background, they would be black.
    context.fillStyle = 'white';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(image, 0, 0);
  }
  return canvas.toDataURL('image/jpeg', JPEG_QUALITY);
}

/** The saved data, but with the other person's version of everything that both people have changed. */
function preferTheirChanges(
  savedData: TeamSiteData,
  squad: SquadVersions,
  conflict: Conflict | undefined,
): TeamSiteData {
  const theirData = conflict ? mergeChanges(conflict.before, conflict.theirs, savedData) : savedData;
  if (!squad.mine || !savedData.squadData) return theirData;
  const squadInfo = mergeChanges(squad.before, squad.theirs, squad.mine);
  return { ...theirData, squadData: { ...savedData.squadData, squadInfo } };
}
