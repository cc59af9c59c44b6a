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
import { memberIdsOn, photographedMemberIds, PublishedPeopleService } from '../data/published-people.service';
import { RenderModificationsService } from '../data/render-modifications.service';
import { RenderingService, templateIdOf } from '../data/rendering.service';
import { findIncompleteSection, type PostUpdater, sectionOf } from '../data/sections';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { VimblyPostsService } from '../data/vimbly-posts.service';
import { VimblyProgressService } from '../data/vimbly-progress.service';
import { VimblyService } from '../data/vimbly.service';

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
  /** The preview is updated when the members' names and pictures are loaded. */
  private readonly members = toSignal(inject(AddressBookService).viewAddressBook);
  protected readonly modifications = computed(() => {
    this.members();
    return this.renderer.buildModifications(this.post(), this.currentClub(), true);
  });
  protected readonly template = computed(() => templateIdOf(this.post()));
  /** Jumps to the part of the video that the person is editing. */
  protected readonly previewStart = computed(() => {
    const looksAt = this.socialPostUpdater().previewedElement();
    const time =
      looksAt && untracked(() => sceneTime(this.template(), this.modifications(), looksAt.element));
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
  /** The sponsors on the post that the club has removed, so that people notice it. */
  protected readonly removedSponsors = computed(() => {
    const { showSponsors, sponsorsList = [] } = sectionOf(this.post(), 'Sponsors')?.data ?? {};
    const shown = this.formerSponsors().filter(({ uuid }) => sponsorsList.some((one) => one.uuid === uuid));
    if (!showSponsors || !shown.length) return undefined;
    const list = new Intl.ListFormat(this.language.locale(), { type: 'conjunction' });
    return { names: list.format(shown.map(({ sponsorName }) => sponsorName)), count: shown.length };
  });
  /** The second of the video at which the image is taken. */
  protected readonly imageTime = computed(() => this.editedImageTimeoffset() ?? this.post().imageTimeoffset);
  private readonly editedImageTimeoffset = signal<number | undefined>(undefined);
  /** What is created from a drill. */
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
  /** The reason why generating failed. */
  protected readonly generationError = signal('');

  private readonly lastSection = new BehaviorSubject<number | undefined>(undefined);
  private readonly desktopSection = new BehaviorSubject<VimblySectionType | ''>('');
  protected readonly openSectionType = toSignal(this.desktopSection, { requireSync: true });
  private readonly loadedSection = toSignal(
    this.desktopSection.pipe(switchMap((type) => this.loadSection(type))),
  );
  /** The component of the open section, with its inputs. */
  protected readonly openSectionView = computed(() => {
    const screen = this.loadedSection();
    const type = this.openSectionType();
    if (!type || !screen || !screen.component) return undefined;
    const sectionIndex = this.post().sections.findIndex((section) => section.type === screen.type);
    return {
      component: screen.component as Type<unknown>,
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
        thumbnail: (post) => this.renderThumbnail(post),
        backUp: (post, base) => this.backUp(post, base),
      }),
  );
  private readonly shownErrors = new Set<string>();

  constructor() {
    super();
    // Create the saver before the first change, because it needs the original post.
    toObservable(this.saver)
      .pipe(
        switchMap(() => this.socialPostUpdater().pipe(skip(1))),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.saver().debounceChange(this.processing()));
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
    this.moveFocusWithSection();
    const destroyed = inject(DestroyRef);
    destroyed.onDestroy(() => {
      this.saver().stop();
      this.progress.postsInBuilder.delete(this.post().vimblyPostId);
    });
    const timer = setTimeout(() => {
      void this.showHintOnFirstVisit();
      // Load the sections in advance, so that they open quickly even with a poor connection.
      for (const { type } of this.visibleSections()) {
        this.builderService.sectionComponent(type).catch(() => undefined);
      }
    }, 1000);
    destroyed.onDestroy(() => clearTimeout(timer));
  }

  /** Loads the component of a section. If this fails, an error is shown and the person can try again. */
  private async loadSection(type: VimblySectionType | '') {
    try {
      return type && { type, component: await this.builderService.sectionComponent(type) };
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
    let before: VimblySectionType | '' = '';
    afterRenderEffect(() => {
      const shown = this.openSectionView() ? this.openSectionType() : '';
      const left = this.visibleSections().findIndex(({ type }) => type === before);
      if (shown === before) return;
      before = shown;
      (shown ? this.sectionElement() : this.sectionButtons()[left])?.nativeElement.focus({
        preventScroll: true,
      });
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
    const { lastSection, desktopSection } = this;
    const postUpdater = this.socialPostUpdater();
    this.builderService.openSection(section, { postUpdater, lastSection, desktopSection });
  }

  protected setFormat(format: VimblyPost['format']): void {
    if (format === this.post().format) return;
    const { matches } = this.matchesLeftOut() ?? {};
    this.changePost({ format, updateThumb: true });
    // The formats have space for a different number of matches.
    if (matches) {
      const eventsList = toEventEntries(matches.slice(0, maxRowsIn(format)).map(createFixtureRow));
      this.socialPostUpdater().changeSection('Events', { eventsList });
    }
  }

  protected setPlayMode(playMode: VimblyPost['playMode']): void {
    if (playMode !== this.post().playMode) {
      this.changePost({ playMode });
    }
  }

  /** A cover is the first frame of the reel. */
  protected setCoverReel(kind: 'Reel' | 'Cover' | 'DrillEmail'): void {
    this.drillReelType.set(kind);
    this.editedImageTimeoffset.set(kind === 'Cover' ? 0.01 : undefined);
    if (kind === 'Cover') {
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

  protected onSizeChange({ width, height }: { width: number; height: number }): void {
    const share = this.post().format === 'Reel' ? height / 1280 : width / 1080;
    this.scale.set(`${Math.round(share * 100)}%`);
  }

  protected feedback(event: Event): Promise<void> {
    return this.vimbly.feedback(event);
  }

  /** Saves the post and has the server generate an image or video. */
  protected async generate(): Promise<void> {
    if (this.processing()) return;

    const missing = findIncompleteSection(this.post());
    // Open the section that still has to be filled in.
    if (missing) return this.openSection(missing);
    if ((await this.offlineCheck.checkNow()).offline || this.processing()) return;

    this.processing.set(true);
    this.generationError.set('');
    try {
      if (!(await this.saver().saveAll(true))) {
        this.showGenerationError(this.saver().saveError());
        return;
      }
      const { vimblyPostId } = this.post();
      const about = { vimblyPostId, photographed: photographedMemberIds(this.post()) };
      if (!(await this.publicationCheck.confirmPublication(memberIdsOn(this.post()), about))) {
        this.processing.set(false);
        return;
      }
      this.saver().refreshThumbnail();
      const width = this.drillReelType() === 'DrillEmail' ? 540 : 1080;
      await this.rendering.generate(
        this.post(),
        this.currentClub(),
        this.getSharingTitle(),
        this.imageTime(),
        width,
      );
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.showGenerationError(error.message);
    }
  }

  /**
   * Takes over changes from the calendar. For a post that isn't saved yet, they don't count as a change by the person.
   */
  private applyCalendarChanges(post: VimblyPost): void {
    if (post.vimblyPostId > 0) {
      this.socialPostUpdater().next({ ...post, updateThumb: true });
    } else {
      this.saver().showServerChanges(post);
    }
  }

  private showGeneratedPost(
    { status, generatedClubMedia, generatedClubMediaId }: VimblyPost,
    error?: string,
  ): void {
    this.processing.set(false);
    this.generationError.set(error ?? '');
    if (error) {
      this.shownErrors.add(error);
    }
    this.saver().showServerChanges({ ...this.post(), status, generatedClubMedia, generatedClubMediaId });
  }

  private showGenerationError(reason: string): void {
    this.processing.set(false);
    this.generationError.set(reason);
  }

  protected async saveAndClose(): Promise<void> {
    if (await this.saveBeforeLeaving()) {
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
    return this.post().vimblyPostId > 0 ? { vimblyPost: this.post() } : undefined;
  }

  /** Saves all changes. Returns false if this fails and the person wants to stay and try again. */
  private async saveBeforeLeaving(): Promise<boolean> {
    // Some sections make a last change when they close.
    this.desktopSection.next('');
    this.changeDetector.detectChanges();
    const saver = this.saver();
    // Update the thumbnail for the list of posts.
    if (saver.isSaved) {
      saver.refreshThumbnail();
      return true;
    }

    const isDone = await this.loader
      .withLoader(() => saver.saveAll())
      .catch((error: unknown) => {
        if (error instanceof TimeOutError) return false;
        throw error;
      });
    if (isDone) {
      saver.refreshThumbnail();
      return true;
    }

    const isKept = this.account.getCurrentUser().rememberUser !== false;
    const leaves = await this.alerts.confirm(
      'Vimbly.builder.notSaved.header',
      saver.saveError() || `Vimbly.builder.notSaved.${isKept ? 'kept' : 'message'}`,
      'Vimbly.builder.notSaved.leave',
      'Vimbly.builder.notSaved.stay',
    );
    if (leaves && saver.isRefused) {
      this.backUp();
    }
    return leaves;
  }

  private changePost(change: Partial<VimblyPost>): void {
    this.socialPostUpdater().next({ ...this.post(), ...change });
  }

  private async renderThumbnail(post: VimblyPost): Promise<VimblyPost | undefined> {
    try {
      return await this.rendering.createThumbnail(post, this.currentClub(), this.imageTime());
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // While the post is being generated, the same error is already shown there.
      if (error.reason === 'refused' && !this.processing() && !this.shownErrors.has(error.message)) {
        this.shownErrors.add(error.message);
        void this.alerts.showMessage('Vimbly.builder.generatorError', error.message);
      }
      return undefined;
    }
  }

  /** Stores unsaved changes on the device, unless the person has chosen not to be remembered there. */
  private backUp(post?: VimblyPost, base?: VimblyPost): void {
    if (this.account.getCurrentUser().rememberUser === false) return;
    const fields = post && { socialPost: postToSend(post), base };
    const { key } = this.socialPostUpdater();
    // If the storage is full, there is no backup.
    this.builderService.backUpPost(key, this.currentClub().dravoVoucherId, fields).catch(() => undefined);
  }

  private async showHintOnFirstVisit(): Promise<void> {
    const done = await firstDefinedValue(this.userActions.hasAction('vimblyUsedButtons'));
    if (!done && !this.openSectionType()) {
      this.showPrompt.set(true);
    }
  }

  /**
   * The text for sharing. It adds a title, dates or a team, because "Photo reel" or "Fixtures" alone would say too
   * little.
   */
  private getSharingTitle(): string {
    const post = this.post();
    const title = sectionOf(post, 'VideoTitle')?.data.title?.trim();
    const days = sectionOf(post, 'Events')?.data.subHeading?.trim();
    const team = post.type === 'squad' && sectionOf(post, 'Layout')?.data.title?.trim();
    return title || [this.caption(), days || team].filter(Boolean).join(', ');
  }

  /** For example "Result: Women’s 2nds vs Bramble Hill" */
  private renderCaption(): string {
    const { type } = this.post();
    const title = this.language.text(`Vimbly.builder.title.${type}`);
    const player = type === 'profile' && sectionOf(this.post(), 'Profile')?.data.modifications;
    if (player && fullName(player)) return `${title}: ${fullName(player)}`;

    const match =
      (type === 'result' || type === 'teamsheet') && sectionOf(this.post(), 'EventInfo')?.data.modifications;
    return match ? `${title}: ${match.teamName} vs ${match.opponent}` : title;
  }
}
