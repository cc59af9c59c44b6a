import { NgComponentOutlet } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectorRef,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  ErrorHandler,
  inject,
  input,
  linkedSignal,
  signal,
  type Type,
  untracked,
  viewChild,
  viewChildren,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { fullName } from '@common/members';
import { postToSend } from '@common/posts/merge-posts';
import { sceneTime } from '@common/posts/templates';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost, VimblySection, VimblySectionType, VimblySponsor } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { BehaviorSubject, merge, skip, switchMap } from 'rxjs';
import { CreatoPlayerComponent } from '../components/creato-player.component';
import { drillText } from '../data/drill-text';
import { createFixtureRow, maxRowsIn, toEventEntries } from '../data/fixtures-list';
import { LatestMatchesService } from '../data/latest-matches.service';
import { findLeftOutMatches } from '../data/left-out-matches';
import { PostMatchService } from '../data/post-match.service';
import { PostSaver } from '../data/post-saver';
import {
  memberIdsOn,
  photographedMemberIds,
  photographedTeamIds,
  PublishedPeopleService,
} from '../data/published-people.service';
import { RenderModificationsService } from '../data/render-modifications.service';
import { RenderingService, templateIdOf } from '../data/rendering.service';
import { findIncompleteSection, type PostUpdater, sectionOf } from '../data/sections';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { VimblyProgressService } from '../data/vimbly-progress.service';
import { VimblyService } from '../data/vimbly.service';

/** This long after it has opened, the builder loads its sections in advance, and may show a hint. */
const PREPARATION_DELAY_MS = 1000;

/** The size of the finished images and videos, in pixels. */
const POST_WIDTH = 1080;
const REEL_HEIGHT = 1280;
const EMAIL_WIDTH = 540;

const sectionIcons: Record<VimblySectionType, string> = {
  Profile: 'person-outline',
  EventInfo: 'shirt-outline',
  Events: 'calendar-outline',
  Players: 'people-outline',
  Branding: 'color-palette-outline',
  Layout: 'text-outline',
  Media: 'image-outline',
  Sponsors: 'ribbon-outline',
  VideoTitle: 'text-outline',
  Captions: 'chatbox-ellipses-outline',
};

/** The builder: it shows the sections of a post, and a live preview of every change. */
@Component({
  selector: 'app-vimbly-builder',
  imports: [ionic, CreatoPlayerComponent, NgComponentOutlet, TranslatePipe],
  templateUrl: './vimbly-builder.page.html',
  styleUrls: ['../posts-parts.css', './vimbly-builder.page.css'],
})
export class VimblyBuilderPage extends ModalScreen<{ vimblyPost: VimblyPost }> {
  private readonly builderService = inject(VimblyBuilderService);
  private readonly posts = inject(VimblyPostsService);
  private readonly rendering = inject(RenderingService);
  private readonly renderer = inject(RenderModificationsService);
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly language = inject(LanguageService);
  private readonly userActions = inject(UserActionService);
  private readonly vimbly = inject(VimblyService);
  private readonly changeDetector = inject(ChangeDetectorRef);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly progress = inject(VimblyProgressService);
  private readonly publicationCheck = inject(PublishedPeopleService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly errorHandler = inject(ErrorHandler);
  private readonly latestMatches = inject(LatestMatchesService);
  private readonly postMatches = inject(PostMatchService);

  /** The open post. */
  readonly socialPostUpdater = input.required<PostUpdater>();
  readonly currentClub = input.required<ClubRecord>();

  protected readonly post = computed(() => this.socialPostUpdater().post());
  /** The club's members, whose names and pictures may be on the post. */
  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  protected readonly modifications = computed(() => {
    // Read the members, so that the modifications are calculated again when names and pictures have loaded.
    this.members();
    return this.renderer.buildModifications(this.post(), this.currentClub(), { forPreview: true });
  });
  protected readonly template = computed(() => templateIdOf(this.post()));
  /** The time in the video at which the element that the user is editing appears. The preview jumps to it. */
  protected readonly previewStart = computed(() => {
    const editedElement = this.socialPostUpdater().previewedElement();
    if (!editedElement) return undefined;
    const time = untracked(() => sceneTime(this.template(), this.modifications(), editedElement.element));
    return time === undefined ? undefined : { time };
  });
  /** True if the post was changed after it was generated. */
  protected readonly isChanged = computed(() => {
    const { status, generatedClubMediaId } = this.post();
    return status === 'Draft' && generatedClubMediaId > 0 && !this.processing();
  });
  private readonly matchId = computed(() => sectionOf(this.post(), 'EventInfo')?.data.eventFixtureId);
  protected readonly isCalledOff = toSignal(
    toObservable(this.matchId).pipe(switchMap((id) => this.postMatches.watchIsCancelled(id))),
  );
  protected readonly matchesLeftOut = findLeftOutMatches(this.post);
  private readonly formerSponsors = signal<readonly VimblySponsor[]>([]);
  /** The sponsors on the post that the club has removed. A note tells the user about them. */
  protected readonly removedSponsors = computed(() => {
    const { showSponsors, sponsorsList = [] } = sectionOf(this.post(), 'Sponsors')?.data ?? {};
    const idsOnPost = new Set(sponsorsList.map(({ uuid }) => uuid));
    const removedOnPost = this.formerSponsors().filter(({ uuid }) => idsOnPost.has(uuid));
    if (!showSponsors || !removedOnPost.length) return undefined;

    const nameList = new Intl.ListFormat(this.language.locale(), { type: 'conjunction' });
    const names = removedOnPost.map(({ sponsorName }) => sponsorName);
    return { names: nameList.format(names), count: names.length };
  });
  /** The time in the video, in seconds, of the frame that is used as the image. */
  protected readonly imageTime = computed(() => this.editedImageTimeoffset() ?? this.post().imageTimeoffset);
  private readonly editedImageTimeoffset = signal<number | undefined>(undefined);
  /** What the user creates from a drill: a video, its cover image or an image for an email. */
  protected readonly drillReelType = signal<'Reel' | 'Cover' | 'DrillEmail'>('Reel');
  protected readonly drillText = computed(() => {
    const media = sectionOf(this.post(), 'Media')?.data;
    return media && drillText(media, this.generalUtils.getSportNameFromSportCodeId);
  });
  protected readonly visibleSections = computed(() => this.post().sections.filter(({ hidden }) => !hidden));
  protected readonly caption = computed(() => this.renderCaption());
  protected readonly scale = signal('');

  /** True while the server is generating the post. This may have started before the builder was opened. */
  protected readonly processing = linkedSignal(() =>
    this.progress.isGenerating(this.socialPostUpdater().value.vimblyPostId),
  );
  protected readonly generationError = signal('');

  private readonly lastSection = new BehaviorSubject<number | undefined>(undefined);
  private readonly desktopSection = new BehaviorSubject<VimblySectionType | ''>('');
  protected readonly openSectionType = toSignal(this.desktopSection, { requireSync: true });
  private readonly loadedSection = toSignal(
    this.desktopSection.pipe(switchMap((type) => this.loadSection(type))),
  );
  /** The component of the open section, with its inputs. */
  protected readonly openSectionView = computed(() => {
    const loadedSection = this.loadedSection();
    if (!this.openSectionType() || !loadedSection?.component) return undefined;
    const sectionIndex = this.post().sections.findIndex(({ type }) => type === loadedSection.type);
    return {
      component: loadedSection.component as Type<unknown>,
      inputs: { ...this.sectionInputs(), sectionIndex },
    };
  });
  private readonly sectionElement = viewChild<ElementRef<HTMLElement>>('sheet');
  private readonly sectionButtons = viewChildren<ElementRef<HTMLElement>>('kind');
  private readonly currentUser = toSignal(inject(AddressBookService).getCurrentUserAddressLabels());
  private readonly sectionInputs = computed(() => ({
    postUpdater: this.socialPostUpdater(),
    desktopSection: this.desktopSection,
    vimblyBuilderService: this.builderService,
    currentUser: this.currentUser() ?? this.account.getCurrentUser(),
    currentClub: this.currentClub(),
  }));

  /** Shows a hint on the first visit, after a short time. */
  protected readonly showPrompt = signal(false);

  private readonly saver = computed(
    () =>
      new PostSaver(this.socialPostUpdater(), {
        posts: this.posts,
        createThumbnail: (post) => this.renderThumbnail(post),
        backUp: (post, base) => this.backUp(post, base),
      }),
  );
  private readonly shownErrors = new Set<string>();

  constructor() {
    super();
    this.saveWhenPostChanges();
    this.watchSponsorsAndMatches();
    this.watchGeneration();
    this.moveFocusWithSection();
    const destroyRef = inject(DestroyRef);
    destroyRef.onDestroy(() => {
      this.saver().stop();
      this.progress.postsInBuilder.delete(this.post().vimblyPostId);
    });
    const preparationTimer = setTimeout(() => {
      void this.showHintOnFirstVisit();
      this.loadSectionsInAdvance();
    }, PREPARATION_DELAY_MS);
    destroyRef.onDestroy(() => clearTimeout(preparationTimer));
  }

  private saveWhenPostChanges(): void {
    // Create the saver before the first change, because it needs the original post.
    toObservable(this.saver)
      .pipe(
        switchMap(() => this.socialPostUpdater().pipe(skip(1))),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.saver().scheduleSave(this.processing()));
  }

  /** Updates the post when the club changes its data, such as the score of a match. */
  private watchSponsorsAndMatches(): void {
    toObservable(this.saver)
      .pipe(
        switchMap(() =>
          this.latestMatches.findRemovedSponsors(this.socialPostUpdater().value, this.currentClub()),
        ),
        takeUntilDestroyed(),
      )
      .subscribe((sponsors) => this.formerSponsors.set(sponsors));
    toObservable(this.saver)
      .pipe(
        switchMap(() => this.latestMatches.watchPost(this.socialPostUpdater(), this.currentClub())),
        takeUntilDestroyed(),
      )
      .subscribe((post) => this.applyCalendarChanges(post));
  }

  /** Shows changes from the calendar. They are no reason to save a post that the user hasn't changed yet. */
  private applyCalendarChanges(post: VimblyPost): void {
    const isSavedPost = post.vimblyPostId > 0;
    if (isSavedPost) {
      this.socialPostUpdater().next({ ...post, updateThumb: true });
    } else {
      this.saver().showServerChanges(post);
    }
  }

  /** Shows the result when the server has generated the post. */
  private watchGeneration(): void {
    merge(inject(WebsocketService).pushes('vimblyGenerate'), this.progress.missedResults)
      .pipe(takeUntilDestroyed())
      .subscribe(({ vimblyPost, error }) => {
        if (vimblyPost?.vimblyPostId === this.post().vimblyPostId) {
          this.showGeneratedPost(vimblyPost, error);
        }
      });
    effect(() => {
      if (this.processing()) {
        this.progress.postsInBuilder.add(this.post().vimblyPostId);
      }
    });
  }

  /** Shows the new image or video, or the reason why it couldn't be generated. */
  private showGeneratedPost(generatedPost: VimblyPost, error?: string): void {
    this.processing.set(false);
    this.generationError.set(error ?? '');
    if (error) {
      this.shownErrors.add(error);
    }
    const { status, generatedClubMedia, generatedClubMediaId } = generatedPost;
    this.saver().showServerChanges({ ...this.post(), status, generatedClubMedia, generatedClubMediaId });
  }

  /** Loads the sections before they are needed, so that they open quickly even with a poor connection. */
  private loadSectionsInAdvance(): void {
    for (const { type } of this.visibleSections()) {
      this.builderService.sectionComponent(type).catch(() => undefined);
    }
  }

  /** Loads the component of a section. If this fails, an error is shown and the user can try again. */
  private async loadSection(type: VimblySectionType | '') {
    if (!type) return undefined;
    try {
      const component = await this.builderService.sectionComponent(type);
      return { type, component };
    } catch (error) {
      this.errorHandler.handleError(error);
      if (this.openSectionType() === type) {
        this.desktopSection.next('');
      }
      return undefined;
    }
  }

  /**
   * Moves the focus into a section when it opens, and back to its button when it closes. This helps people who use a
   * keyboard or a screen reader.
   */
  private moveFocusWithSection(): void {
    let previousType: VimblySectionType | '' = '';
    afterRenderEffect(() => {
      const openType = this.openSectionView() ? this.openSectionType() : '';
      const previousIndex = this.visibleSections().findIndex(({ type }) => type === previousType);
      if (openType === previousType) return;

      previousType = openType;
      const elementToFocus = openType ? this.sectionElement() : this.sectionButtons()[previousIndex];
      elementToFocus?.nativeElement.focus({ preventScroll: true });
    });
  }

  protected getSectionIcon({ type, heading }: VimblySection): string {
    if (heading === 'justInfo') return 'information-circle-outline';
    if (type === 'Events' && this.post().type === 'results') return 'trophy-outline';
    return sectionIcons[type];
  }

  protected openSection(section: VimblySection): void {
    this.showPrompt.set(false);
    this.userActions.recordOnce('vimblyUsedButtons');
    this.builderService.openSection(section, {
      postUpdater: this.socialPostUpdater(),
      lastSection: this.lastSection,
      desktopSection: this.desktopSection,
    });
  }

  protected setFormat(format: VimblyPost['format']): void {
    if (format === this.post().format) return;

    const allMatches = this.matchesLeftOut()?.matches;
    this.changePost({ format, updateThumb: true });
    // Each format has space for a different number of matches.
    if (allMatches) {
      const shownMatches = allMatches.slice(0, maxRowsIn(format));
      const eventsList = toEventEntries(shownMatches.map(createFixtureRow));
      this.socialPostUpdater().changeSection('Events', { eventsList });
    }
  }

  protected setPlayMode(playMode: VimblyPost['playMode']): void {
    if (playMode !== this.post().playMode) {
      this.changePost({ playMode });
    }
  }

  /** Chooses what is created from a drill. A cover is an image of the reel's first frame. */
  protected setCoverReel(drillReelType: 'Reel' | 'Cover' | 'DrillEmail'): void {
    const isCover = drillReelType === 'Cover';
    const firstFrameTime = 0.01;
    this.drillReelType.set(drillReelType);
    this.editedImageTimeoffset.set(isCover ? firstFrameTime : undefined);
    if (isCover) {
      this.setPlayMode('imagePause');
    }
  }

  protected showDrillText(event: Event): void {
    event.stopPropagation();
    const text = this.drillText();
    if (text) {
      void this.moreInfo.moreInfo(event, { ...text, cssClass: 'more-info-contact-popover large' });
    }
  }

  /** Shows how large the preview is, compared to the finished image or video. */
  protected onSizeChange({ width, height }: { width: number; height: number }): void {
    const relativeSize = this.post().format === 'Reel' ? height / REEL_HEIGHT : width / POST_WIDTH;
    this.scale.set(`${Math.round(relativeSize * 100)}%`);
  }

  protected feedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }

  /** Saves the post and has the server generate an image or video. */
  protected async generate(): Promise<void> {
    if (this.processing()) return;

    const incompleteSection = findIncompleteSection(this.post());
    if (incompleteSection) {
      this.openSection(incompleteSection);
      return;
    }
    const { offline } = await this.offlineCheck.checkNow();
    if (offline || this.processing()) return;

    this.processing.set(true);
    this.generationError.set('');
    try {
      await this.saveAndGenerate();
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.showGenerationError(error.message);
    }
  }

  private async saveAndGenerate(): Promise<void> {
    const isSaved = await this.saver().saveAll({ isBeforeGenerating: true });
    if (!isSaved) {
      this.showGenerationError(this.saver().saveError());
      return;
    }
    const mayPublish = await this.publicationCheck.confirmPublication(memberIdsOn(this.post()), {
      vimblyPostId: this.post().vimblyPostId,
      photographedIds: photographedMemberIds(this.post()),
      photographedTeamIds: photographedTeamIds(this.post()),
    });
    if (!mayPublish) {
      this.processing.set(false);
      return;
    }

    this.saver().refreshThumbnail();
    const width = this.drillReelType() === 'DrillEmail' ? EMAIL_WIDTH : POST_WIDTH;
    const title = this.getSharingTitle();
    await this.rendering.generate(this.post(), this.currentClub(), title, this.imageTime(), width);
  }

  private showGenerationError(reason: string): void {
    this.processing.set(false);
    this.generationError.set(reason);
  }

  /**
   * The title for sharing. It also has the dates or the team, because "Fixtures" or "Squad" alone would say too little.
   */
  private getSharingTitle(): string {
    const post = this.post();
    const videoTitle = sectionOf(post, 'VideoTitle')?.data.title?.trim();
    if (videoTitle) return videoTitle;

    const dates = sectionOf(post, 'Events')?.data.subHeading?.trim();
    const team = post.type === 'squad' ? sectionOf(post, 'Layout')?.data.title?.trim() : '';
    return [this.caption(), dates || team].filter(Boolean).join(', ');
  }

  protected async saveAndClose(): Promise<void> {
    const canClose = await this.saveBeforeLeaving();
    if (canClose) {
      await this.close(this.getSavedPost());
    }
  }

  /** The browser's back button first closes the open section. */
  protected override async canLeave(): Promise<boolean> {
    if (this.openSectionType()) {
      this.desktopSection.next('');
      return false;
    }
    return this.saveBeforeLeaving();
  }

  private getSavedPost(): { vimblyPost: VimblyPost } | undefined {
    const vimblyPost = this.post();
    return vimblyPost.vimblyPostId > 0 ? { vimblyPost } : undefined;
  }

  /** Saves all changes. Returns false if this fails and the user wants to stay and try again. */
  private async saveBeforeLeaving(): Promise<boolean> {
    // Some sections make a last change when they close.
    this.desktopSection.next('');
    this.changeDetector.detectChanges();
    const saver = this.saver();
    const isSaved = await this.saveRemainingChanges(saver);
    if (isSaved) {
      // Update the thumbnail for the list of posts.
      saver.refreshThumbnail();
      return true;
    }
    return this.confirmLeavingUnsaved(saver);
  }

  private async confirmLeavingUnsaved(saver: PostSaver): Promise<boolean> {
    const isStoredOnDevice = this.account.getCurrentUser().rememberUser !== false;
    const explanation = isStoredOnDevice ? 'Vimbly.builder.notSaved.kept' : 'Vimbly.builder.notSaved.message';
    const wantsToLeave = await this.alerts.confirm(
      'Vimbly.builder.notSaved.header',
      saver.saveError() || explanation,
      'Vimbly.builder.notSaved.leave',
      'Vimbly.builder.notSaved.stay',
    );
    if (wantsToLeave && saver.isRefused) {
      this.backUp();
    }
    return wantsToLeave;
  }

  private async saveRemainingChanges(saver: PostSaver): Promise<boolean> {
    if (saver.isSaved) return true;
    try {
      return await this.loader.withLoader(() => saver.saveAll());
    } catch (error) {
      if (error instanceof TimeOutError) return false;
      throw error;
    }
  }

  private changePost(change: Partial<VimblyPost>): void {
    this.socialPostUpdater().next({ ...this.post(), ...change });
  }

  private async renderThumbnail(post: VimblyPost): Promise<VimblyPost | undefined> {
    try {
      return await this.rendering.createThumbnail(post, this.currentClub(), this.imageTime());
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // While the post is being generated, the page already shows the same error.
      const isAlreadyShown = this.processing() || this.shownErrors.has(error.message);
      if (error.reason === 'refused' && !isAlreadyShown) {
        this.shownErrors.add(error.message);
        void this.alerts.showMessage('Vimbly.builder.generatorError', error.message);
      }
      return undefined;
    }
  }

  /**
   * Stores unsaved changes on the device, unless the user has chosen not to be remembered there. Without a post, the
   * stored changes are deleted.
   */
  private backUp(post?: VimblyPost, serverPost?: VimblyPost): void {
    if (this.account.getCurrentUser().rememberUser === false) return;

    const backup = post && { socialPost: postToSend(post), base: serverPost };
    const { backupKey } = this.socialPostUpdater();
    const { dravoVoucherId } = this.currentClub();
    // If the storage is full, there is no backup.
    this.builderService.backUpPost(backupKey, dravoVoucherId, backup).catch(() => undefined);
  }

  private async showHintOnFirstVisit(): Promise<void> {
    const hasOpenedSectionBefore = await firstDefinedValue(this.userActions.hasAction('vimblyUsedButtons'));
    if (!hasOpenedSectionBefore && !this.openSectionType()) {
      this.showPrompt.set(true);
    }
  }

  /** The type of the post and what it is about, for example "Result: Women’s 2nds vs Bramble Hill". */
  private renderCaption(): string {
    const post = this.post();
    const typeName = this.language.text(`Vimbly.builder.title.${post.type}`);
    if (post.type === 'profile') {
      const player = sectionOf(post, 'Profile')?.data.modifications;
      const playerName = player && fullName(player);
      return playerName ? `${typeName}: ${playerName}` : typeName;
    }
    if (post.type === 'result' || post.type === 'teamsheet') {
      const match = sectionOf(post, 'EventInfo')?.data.modifications;
      return match ? `${typeName}: ${match.teamName} vs ${match.opponent}` : typeName;
    }
    return typeName;
  }
}
