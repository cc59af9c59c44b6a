import { Component, computed, effect, inject, input, linkedSignal, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventRightsService } from '@app/events/data/event-rights.service';
import { resultChange, resultOf } from '@app/events/data/match-result';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { MediaListService } from '@app/shared/data/media/media-list.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { eventStart, isCancelled } from '@common/events';
import { mediaName } from '@common/media';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { VimblyPost, VimblyPostType } from '@common/wire/vimbly';
import type { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { MatchScoreComponent } from '../components/match-score.component';
import { MediaShelfComponent } from '../components/media-shelf.component';
import { PostTileComponent } from '../components/post-tile.component';
import { SampleGalleryComponent } from '../components/sample-gallery.component';
import { StillPosterComponent } from '../components/still-poster.component';
import { WalkOnToolComponent } from '../components/walk-on-tool.component';
import { isVideoItem, pictureUrlOf } from '../data/media-item';
import { areAllDrafts, PostListService } from '../data/post-list.service';
import { sectionOf } from '../data/sections';
import { availableTemplates, type VimblyTemplateType } from '../data/template-types';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import type { TemplateChoice } from '../vimbly.screens';

const SCROLL_DURATION_MS = 300;

/** Lets the user choose what to create. Each type is shown as a finished poster, together with existing drafts. */
@Component({
  selector: 'app-vimbly-template-chooser',
  imports: [
    ionic,
    ModalHeadComponent,
    EventCardComponent,
    MatchScoreComponent,
    MediaShelfComponent,
    PostTileComponent,
    SampleGalleryComponent,
    StillPosterComponent,
    TranslatePipe,
    WalkOnToolComponent,
  ],
  templateUrl: './template-chooser.page.html',
  styleUrls: ['../posts-parts.css', './template-chooser.page.css'],
})
export class VimblyTemplateChooserPage extends ModalScreen<TemplateChoice> {
  private readonly builder = inject(VimblyBuilderService);
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly postList = inject(PostListService);
  private readonly library = inject(ClubMediaService);
  private readonly mediaList = inject(MediaListService);

  readonly fromBrivel = input(false);
  readonly event = input<EventFixture>();
  readonly team = input<ContactLabel>();
  /** The types of posts that were started on this device but never saved. */
  readonly backups = input<readonly VimblyTemplateType[]>();
  readonly clubMedia = input<ClubMedia>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();

  private readonly content = viewChild<IonContent>('content');
  private readonly isWide = !inject(ResolutionService).isMobileResolution;

  protected readonly nameOf = mediaName;
  /** The match with the result that is entered on this page. */
  protected readonly match = linkedSignal(() => this.event());
  protected readonly selectedMedia = linkedSignal(() => this.clubMedia());
  protected readonly isVideo = isVideoItem;
  protected readonly pictureOf = pictureUrlOf;

  protected readonly contactLabels = toSignal(inject(ContactLabelService).allContactLabels);
  protected readonly teams = computed(() => {
    const ids = this.match()?.contactLabelIds ?? [];
    return (this.contactLabels() ?? []).filter(({ contactLabelId }) => ids.includes(contactLabelId));
  });
  private readonly competitions = toSignal(inject(CompetitionsService).watchCompetitions);
  /** The title of the competition to which the match belongs. */
  protected readonly competition = computed(() => {
    const { competitionId = -1 } = this.match() ?? {};
    const competitions = this.competitions() ?? [];
    return competitions.find((competition) => competition.competitionId === competitionId)?.title;
  });
  /** True if the event is a match that has started, so that the user can enter its result. */
  protected readonly showScoreHolder = computed(() => {
    const event = this.event();
    const isMatch = event?.eventType === 'Fixture' && event.eventFixtureId > 0;
    return isMatch && event.matchTime < Date.now() && event.startDate < Date.now();
  });

  protected readonly eventTemplates = computed(() =>
    availableTemplates({
      event: this.event(),
      team: this.team(),
      fromBrivel: this.fromBrivel(),
      isWalkOn: !!this.selectedMedia()?.tags?.includes('WALKON'),
      isWide: this.isWide,
    }),
  );
  /** The most suitable type. It is shown first and larger than the others. */
  protected readonly suggestedType = computed((): VimblyPostType | undefined => {
    const types = this.eventTemplates().map(({ type }) => type);
    return this.getSuggestedTypes().find((type) => types.includes(type)) ?? types[0];
  });
  /** A preview post for each type. */
  protected readonly previewPosts = signal<Partial<Record<VimblyPostType, VimblyPost>>>({});

  private readonly allPosts = toSignal(this.postList.watchPosts());
  /** The existing posts to continue with. If the page was opened for an event, only the posts about that event. */
  protected readonly posts = computed(() => {
    if (!this.fromBrivel()) return [];
    const eventFixtureId = this.event()?.eventFixtureId;
    const posts = this.allPosts() ?? [];
    if (!eventFixtureId) return posts;
    return posts.filter((post) => sectionOf(post, 'EventInfo')?.data.eventFixtureId === eventFixtureId);
  });
  protected readonly onlyDrafts = computed(() => areAllDrafts(this.posts()));

  constructor() {
    super();
    effect(() => {
      const start = { event: this.match(), team: this.team(), clubMedia: this.selectedMedia() };
      for (const { type } of this.eventTemplates()) {
        void this.createPreviewPost(type, start);
      }
    });
    this.library.deletedIds.pipe(takeUntilDestroyed()).subscribe((ids) => {
      if (ids.includes(this.selectedMedia()?.clubMediaId ?? 0)) {
        this.selectedMedia.set(undefined);
      }
    });
  }

  protected startGraphic(type: VimblyPostType): void {
    const event = this.match();
    // A result that the user can't save in the calendar is only used for the post.
    const isSavedInCalendar = !!event && this.eventRights.canManage(event);
    const eventInCalendar = isSavedInCalendar ? event : this.event();
    void this.close({ type, clubMedia: this.selectedMedia(), event, eventInCalendar });
  }

  protected open(post: VimblyPost): void {
    void this.close({ open: post });
  }

  protected selectMedia(clubMedia: ClubMedia): void {
    this.selectedMedia.set(clubMedia);
    void this.content()?.scrollToTop(SCROLL_DURATION_MS);
  }

  /** Checks whether an item still exists if its picture can't be loaded. Somebody may have deleted it. */
  protected async checkMediaExists({ clubMediaId }: ClubMedia): Promise<void> {
    const items = await this.mediaList.loadAllItems().catch(() => undefined);
    const isDeleted = !!items && !items.some((item) => item.clubMediaId === clubMediaId);
    if (!isDeleted) return;

    this.mediaList.removeItems(clubMediaId);
    if (this.selectedMedia()?.clubMediaId === clubMediaId) {
      this.selectedMedia.set(undefined);
      void this.toasts.presentToast('mediaLibrary.gone');
    }
  }

  /** Uses the result for the post. If the user can edit the match, it is also saved in the calendar. */
  protected async saveResult(newEvent: EventFixture): Promise<void> {
    const previousEvent = this.match() ?? newEvent;
    this.match.set(newEvent);
    if (!this.eventRights.canManage(newEvent)) return;

    const changedFields = resultChange(resultOf(previousEvent), resultOf(newEvent));
    const { eventFixtureId } = newEvent;
    const change = { eventFixtureId, localId: Date.now(), ...changedFields, sendPrompts: false };
    const saving = this.events.saveEvent(change, { isResult: true });
    const outcome = await resultUnlessOffline(saving, () => this.loader.isConnected());
    if (outcome === 'waits') {
      void this.toasts.presentToast('events.result.waits');
    }
  }

  /** The types that suit the chosen photo or event, or else the day of the week. The best one comes first. */
  private getSuggestedTypes(): VimblyPostType[] {
    if (this.selectedMedia()) return ['profile', 'polaroidReel', 'result'];

    const event = this.event();
    if (event) {
      const isPlayed = eventStart(event) < Date.now() && !isCancelled(event);
      return isPlayed ? ['result'] : ['teamsheet'];
    }
    const isSundayOrMonday = [0, 1].includes(new Date().getDay());
    return isSundayOrMonday ? ['results', 'squad'] : ['fixtures', 'squad'];
  }

  /** Creates the preview of a type. If the user has chosen another match or photo meanwhile, the result is ignored. */
  private async createPreviewPost(
    type: VimblyPostType,
    start: Parameters<VimblyBuilderService['createPost']>[1],
  ) {
    const post = await this.builder.createPost(type, start);
    const isUpToDate = start?.event === this.match() && start?.clubMedia === this.selectedMedia();
    if (isUpToDate) {
      this.previewPosts.update((previewPosts) => ({ ...previewPosts, [type]: post }));
    }
  }
}
