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

/** Lets the person choose what to create. Each type is shown as a finished poster, together with existing drafts. */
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
  protected readonly competition = computed(() => {
    const { competitionId = -1 } = this.match() ?? {};
    return this.competitions()?.find((one) => one.competitionId === competitionId)?.title;
  });
  protected readonly showScoreHolder = computed(() => {
    const event = this.event();
    if (!event || event.eventType !== 'Fixture' || event.eventFixtureId < 1) return false;
    return event.matchTime < Date.now() && event.startDate < Date.now();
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
  /** The type that suits the day. It is shown first and larger than the others. */
  protected readonly suggestedType = computed((): VimblyPostType | undefined => {
    const types = this.eventTemplates().map(({ type }) => type);
    return this.getSuggestedTypes().find((type) => types.includes(type)) ?? types[0];
  });
  /** A preview post for each type. */
  protected readonly previewPosts = signal<Partial<Record<VimblyPostType, VimblyPost>>>({});

  private readonly allPosts = toSignal(this.postList.watchPosts());
  protected readonly posts = computed(() => {
    if (!this.fromBrivel()) return [];
    const eventFixtureId = this.event()?.eventFixtureId;
    const posts = this.allPosts() ?? [];
    return eventFixtureId
      ? posts.filter((post) => sectionOf(post, 'EventInfo')?.data.eventFixtureId === eventFixtureId)
      : posts;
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
    const inCalendar = event && this.eventRights.canManage(event) ? event : this.event();
    void this.close({ type, clubMedia: this.selectedMedia(), event, inCalendar });
  }

  protected open(post: VimblyPost): void {
    void this.close({ open: post });
  }

  protected selectMedia(clubMedia: ClubMedia): void {
    this.selectedMedia.set(clubMedia);
    void this.content()?.scrollToTop(300);
  }

  /** Checks whether an item still exists if its picture can't be loaded. Somebody may have deleted it. */
  protected async checkMediaExists({ clubMediaId }: ClubMedia): Promise<void> {
    const known = await this.library.loadAllItems().catch(() => undefined);
    if (!known || known.some((item) => item.clubMediaId === clubMediaId)) return;

    this.library.without(clubMediaId);
    if (this.selectedMedia()?.clubMediaId !== clubMediaId) return;

    this.selectedMedia.set(undefined);
    void this.toasts.presentToast('mediaLibrary.gone');
  }

  /** Uses the result for the post. If the person can edit the match, it is also saved in the calendar. */
  protected async saveResult(event: EventFixture): Promise<void> {
    const before = this.match() ?? event;
    this.match.set(event);
    if (!this.eventRights.canManage(event)) return;

    const { eventFixtureId } = event;
    const result = resultChange(resultOf(before), resultOf(event));
    const change = { eventFixtureId, localId: Date.now(), ...result, sendPrompts: false };
    const saving = this.events.saveEvent(change, { isResult: true });
    const answer = await resultUnlessOffline(saving, () => this.loader.isConnected());
    if (answer === 'waits') {
      void this.toasts.presentToast('events.result.waits');
    }
  }

  private getSuggestedTypes(): VimblyPostType[] {
    const event = this.event();
    if (this.selectedMedia()) return ['profile', 'polaroidReel', 'result'];
    if (event) return eventStart(event) < Date.now() && !isCancelled(event) ? ['result'] : ['teamsheet'];
    const isAfterTheWeekend = [0, 1].includes(new Date().getDay());
    return isAfterTheWeekend ? ['results', 'squad'] : ['fixtures', 'squad'];
  }

  private async createPreviewPost(
    type: VimblyPostType,
    start: Parameters<VimblyBuilderService['createPost']>[1],
  ) {
    const post = await this.builder.createPost(type, start);
    const isLatest = start?.event === this.match() && start?.clubMedia === this.selectedMedia();
    if (isLatest) {
      this.previewPosts.update((drafts) => ({ ...drafts, [type]: post }));
    }
  }
}
