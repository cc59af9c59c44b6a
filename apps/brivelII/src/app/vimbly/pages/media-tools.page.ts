import {
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  type OnDestroy,
  type OnInit,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NetworkService } from '@app/platform/data/network.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { isFileInMediaStorage } from '@app/shared/data/media/media-uploads';
import { PlayPauseService } from '@app/shared/data/media/play-pause.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { ClubMedia, MediaKind, ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { ResourceTagComponent } from '../components/resource-tag.component';
import { EditMediaService } from '../data/edit-media.service';
import { mediaKindTags } from '../data/media-filter';
import {
  isProcessing,
  isVideoItem,
  mediaStorageUrl,
  type MediaToolsResult,
  pictureUrlOf,
  toggleKindTag,
  uploadErrorMessage,
} from '../data/media-item';
import { PickedMediaService } from '../data/picked-media.service';
import { getTagArray, isSameTarget, type PickedTag } from '../data/resource-tags';
import { mediaMenu, tagPicker } from '../vimbly.screens';

/** The delay between the last change and saving, in milliseconds. */
const SAVE_DELAY_MS = 2000;
/** Videos that are longer than this, in seconds, get player controls. */
const LONG_VIDEO_SECONDS = 12;

/** The tools for one picture or video: upload it, tag people, remove the background, stabilise or delete it. */
@Component({
  selector: 'app-media-tools',
  imports: [ionic, ModalHeadComponent, ResourceTagComponent, TranslatePipe],
  templateUrl: './media-tools.page.html',
  styleUrl: './media-tools.page.css',
  host: { '(window:pagehide)': 'saveInBackground()', '(document:visibilitychange)': 'saveInBackground()' },
})
export class MediaToolsPage extends ModalScreen<MediaToolsResult> implements OnInit, OnDestroy {
  private readonly destroyRef = inject(DestroyRef);
  private readonly mediaEditor = inject(EditMediaService);
  private readonly modals = inject(ModalService);
  private readonly filePreviews = inject(PickedMediaService);
  private readonly playPause = inject(PlayPauseService);
  private readonly clubMedia = inject(ClubMediaService);
  protected readonly connected = toSignal(inject(NetworkService).connected, { requireSync: true });

  /** A file that was picked and has to be uploaded. */
  readonly file = input<File>();
  readonly media = input<ClubMedia>();
  /** True if the item was chosen for a post, and should be returned to it. */
  readonly fromMediaPanel = input<boolean>();
  readonly removeBg = input<boolean>();
  readonly fromWalkOn = input<boolean>();

  protected readonly item = signal<Partial<ClubMedia>>({});
  protected readonly displayTags = signal<readonly ResourceTag[]>([]);
  protected readonly localPicture = signal('');
  /** The progress of the upload in percent. */
  protected readonly progress = signal(100);
  protected readonly saveError = signal('');
  /** The current upload. After a lost connection, it continues by itself. */
  private readonly currentUpload = signal<ClubMediaUpload | undefined>(undefined);
  private readonly uploadStartError = signal('');
  /** The reason why the upload failed. It can be repeated. */
  protected readonly uploadError = computed(() => {
    const upload = this.currentUpload();
    return this.uploadStartError() || (upload?.status === 'FAILED' ? upload.error() || 'upload.refused' : '');
  });
  protected readonly playing = signal(false);
  protected readonly isLong = signal(false);
  protected readonly kinds = mediaKindTags;

  protected readonly isVideo = computed(() => isVideoItem(this.item()));
  protected readonly isBusy = computed(
    () => isProcessing(this.item()) || this.removeBackground.running() || this.stabilize.running(),
  );
  protected readonly isUploading = computed(() => this.progress() < 100 || !this.item().mediaDirectory);
  protected readonly heading = computed(() => {
    const kind = this.isVideo() ? 'Video' : 'Image';
    return `${this.file() && this.isUploading() ? 'upload' : 'edit'}${kind}`;
  });
  protected readonly pictureUrl = computed(() => this.localPicture() || pictureUrlOf(this.item()));
  protected readonly videoUrl = computed(() =>
    mediaStorageUrl(this.clubMedia.isSafariSwapper(true, this.getItem())),
  );
  protected readonly isCompatible = computed(
    () => !this.item().mimeType || this.clubMedia.isCompatible(this.getItem()),
  );
  protected readonly canStab = computed(() => !this.item().metadata?.includes('serverStabilized'));

  private pendingSave?: { timer: ReturnType<typeof setTimeout>; save: () => Promise<void> };
  /** The fields that the person has changed. Only these are saved, because others may have been changed elsewhere. */
  private readonly changedFields = new Set<'originalFileName' | 'tags'>();

  protected readonly removeBackground = new Task(async () => {
    await this.saveNow();
    const before = this.getItem();
    const tags = this.displayTags();
    const ask = this.isVideo() ? this.clubMedia.removeVidBackground : this.clubMedia.removeImgBackground;
    const { destClubMedia } = await ask.call(this.clubMedia, before.clubMediaId);
    // Show the thumbnail of the original until the copy has its own.
    const { thumbsDirectory } = this.isVideo() ? before : destClubMedia;
    this.item.set({ ...destClubMedia, thumbsDirectory, thumbnailStatus: 'processing' });
    this.releaseLocalPicture();
    this.displayTags.set([]);
    const { clubMediaId } = destClubMedia;
    // The copy exists even if its tags can't be saved.
    await Promise.all([
      this.clubMedia.copyMediaTags(tags, clubMediaId).then((copies) => this.setTags(copies)),
      this.clubMedia.removedBackgroundSub(clubMediaId).then((done) => this.applyServerUpdate(done)),
    ]);
  });

  protected readonly stabilize = new Task(async () => {
    await this.saveNow();
    const { clubMediaId, thumbsDirectory } = this.getItem();
    const clubMedia = await this.clubMedia.stabilizeVideo(clubMediaId);
    this.item.set({ ...clubMedia, thumbsDirectory, thumbnailStatus: 'stabilizingVideo' });
    this.applyServerUpdate(await this.clubMedia.stabilizeVideoSub(clubMediaId));
  });

  protected readonly editTags = new Task(async () => {
    const isWalkon = this.hasKind('WALKON');
    const answer = await this.modals.open(
      tagPicker,
      { checkedList: this.displayTags(), fromVimbly: true, isWalkon },
      { cssClass: 'mediaModal', backdropDismiss: false },
    );
    if (answer) {
      await this.saveTags(answer.checkedList);
    }
  });

  protected readonly removeTag = new Task((tag: PickedTag) =>
    this.saveTags(this.displayTags().filter((other) => !isSameTarget(other, tag))),
  );

  /** A walk-on video shows only one person, so keep only the first person's tag. */
  private readonly keepOnlyOnePerson = new Task(async () => {
    const tags = this.displayTags();
    const person = tags.find(({ targetType }) => targetType === 'USER_ACCOUNT');
    if (person && tags.length > 1) {
      await this.saveTags([person]);
    }
  });

  protected readonly finish = new Task(async () => {
    await this.saveNow();
    await this.close(this.getItem());
  });
  protected readonly createGraphic = new Task(async () => {
    await this.saveNow();
    await this.close({ clubMedia: this.getItem() });
  });

  protected readonly isDev = location.hostname === Environment.developmentHostName;
  protected readonly transcode = new Task(async () =>
    this.applyServerUpdate(await this.clubMedia.transcodeClubMedia(this.getItem())),
  );

  constructor() {
    super();
    this.clubMedia
      .getMediaUpdater()
      .pipe(takeUntilDestroyed())
      .subscribe((update) => {
        if (update?.clubMediaId === this.item().clubMediaId && update) {
          this.applyServerUpdate(update);
        }
      });
  }

  ngOnInit(): void {
    const media = this.media();
    const file = this.file();
    if (media) {
      this.item.set(media);
      this.displayTags.set(media.resourceTags);
      void this.prepareItem(media);
    } else if (file) {
      void this.uploadFile(file);
    }
  }

  /** Leaving needs no confirmation, because changes are saved automatically. */
  protected override canLeave(): boolean {
    return true;
  }

  ngOnDestroy(): void {
    this.releaseLocalPicture();
    this.saveInBackground();
  }

  protected saveInBackground(): void {
    void this.saveNow().catch(() => undefined);
  }

  protected ionViewDidEnter(): void {
    // This page shows the progress itself, so the indicator in the corner is hidden.
    document.documentElement.classList.add('pendingOpen');
  }

  protected ionViewWillLeave(): void {
    document.documentElement.classList.remove('pendingOpen');
  }

  protected hasKind(kind: MediaKind): boolean {
    return !!this.item().tags?.includes(kind);
  }

  protected renameItem(originalFileName: string): void {
    this.item.update((item) => ({ ...item, originalFileName }));
    this.saveLater('originalFileName');
  }

  protected toggleKind(kind: MediaKind): void {
    this.item.update((item) => ({ ...item, tags: toggleKindTag(item.tags, kind) }));
    this.saveLater('tags');
    if (kind === 'WALKON' && this.hasKind(kind)) {
      void this.keepOnlyOnePerson.run();
    }
  }

  protected async openTools(event: Event): Promise<void> {
    const disabled = this.isBusy() || !this.canStab() ? (['stabilize'] as const) : [];
    const choice = await this.modals.open(
      mediaMenu,
      { choices: ['stabilize'], disabled },
      { openedBy: event, cssClass: 'builderPopMenu small' },
    );
    if (choice === 'stabilize') {
      await this.stabilize.run();
    }
  }

  protected play(): void {
    this.playPause.pauseVideo();
    this.playing.set(true);
  }

  protected handleVideoLoaded({ target }: Event): void {
    const video = target as HTMLVideoElement;
    this.isLong.set(video.duration >= LONG_VIDEO_SECONDS);
    this.playPause.setLastPlaying(video);
  }

  protected handleVideoEnded(): void {
    if (!this.isLong()) {
      this.playing.set(false);
    }
  }

  protected async deleteItem(): Promise<void> {
    const item = this.getItem();
    if (!(await this.mediaEditor.deleteItems([item]))) return;
    this.cancelPendingSave();
    await this.close({ without: item.clubMediaId });
  }

  protected async retryUpload(): Promise<void> {
    const upload = this.currentUpload();
    const file = this.file();
    if (!upload) return file && this.uploadFile(file);
    this.uploadStartError.set('');
    try {
      await this.clubMedia.reTryUpload(upload);
      const { clubMediaId } = upload;
      if (clubMediaId === this.item().clubMediaId) return;
      // The repeated upload has created a new item, so the name and tags have to be saved again.
      const { originalFileName, tags } = this.item();
      this.item.set({ ...upload.getClubMedia(), originalFileName, tags });
      this.saveLater('originalFileName', 'tags');
      this.setTags(await this.clubMedia.copyMediaTags(this.displayTags(), clubMediaId));
    } catch (error) {
      this.uploadStartError.set(uploadErrorMessage(error));
    }
  }

  private async uploadFile(file: File): Promise<void> {
    this.uploadStartError.set('');
    this.progress.set(0);
    // Keep what the person has already typed, even for another attempt.
    this.item.update(({ originalFileName = file.name, tags }) => ({
      originalFileName,
      mimeType: file.type,
      ...(tags && { tags }),
    }));
    const found = await this.filePreviews.createPreview(file);
    if ('fault' in found) return this.uploadStartError.set(found.fault);

    this.releaseLocalPicture();
    this.localPicture.set(found.imageSrc ?? '');
    try {
      const upload = file.type.includes('video')
        ? await this.clubMedia.uploadVideoSelected(file)
        : await this.clubMedia.uploadImgSelected(file);
      if (!upload) return this.uploadStartError.set('mediaLibrary.wrongType');
      const { originalFileName, tags } = this.item();
      this.item.update((own) => ({ ...upload.getClubMedia(), ...own }));
      // The name and tags couldn't be saved before the item existed.
      if (originalFileName !== file.name || tags) {
        this.saveLater('originalFileName', 'tags');
      }
      this.currentUpload.set(upload);
      upload
        .getUploadProgress()
        .pipe(takeUntilDestroyed(this.destroyRef))
        .subscribe((fraction) => this.progress.set(Math.floor(fraction * 100)));
      const arrival = this.clubMedia.whenAddedToLibrary(upload);
      arrival.pipe(takeUntilDestroyed(this.destroyRef)).subscribe(() => {
        this.currentUpload.set(undefined);
        this.uploadStartError.set('');
        this.progress.set(100);
        if (this.removeBg()) {
          void this.removeBackground.run();
        }
      });
    } catch (error) {
      this.uploadStartError.set(uploadErrorMessage(error));
    }
  }

  private releaseLocalPicture(): void {
    if (this.localPicture()) {
      URL.revokeObjectURL(this.localPicture());
    }
    this.localPicture.set('');
  }

  /** Completes an item whose file was uploaded, but never registered on the server. */
  private async prepareItem(media: ClubMedia): Promise<void> {
    if (
      !media.mediaDirectory &&
      media.thumbnailStatus !== 'processing' &&
      (await isFileInMediaStorage(media))
    ) {
      const fixed = await this.clubMedia.fixUploadSuccess(media).catch(() => undefined);
      if (fixed) {
        this.applyServerUpdate(fixed);
      }
    }
    if (this.removeBg() || this.fromWalkOn()) {
      await this.removeBackground.run();
    }
  }

  /** Takes over changes from the server. If they contain no tags, the current ones are kept. */
  private applyServerUpdate(update: ClubMedia): void {
    const typed = this.pendingSave ? this.getChangedFields() : {};
    const resourceTags = update.resourceTags.length ? update.resourceTags : this.displayTags();
    this.item.update((item) => ({ ...item, ...update, ...typed, resourceTags: [...resourceTags] }));
    this.displayTags.set(resourceTags);
    this.playing.set(false);
  }

  /** Saves new tags and deletes those that are no longer selected. */
  private async saveTags(newTags: readonly PickedTag[]): Promise<void> {
    const { clubMediaId } = this.getItem();
    const shown = this.displayTags();
    const gone = shown.filter((tag) => !newTags.some((one) => isSameTarget(one, tag)));
    const added = newTags.filter((one) => !shown.some((tag) => isSameTarget(one, tag)));
    const tags = getTagArray(added.map((tag) => ({ ...tag, clubMediaId, fromVimbly: true })));
    const saved = tags.length ? await this.clubMedia.addMediaTags(tags) : [];
    const ids = gone.flatMap(({ resourceTagId }) => resourceTagId ?? []);
    if (ids.length) {
      await this.clubMedia.removeResourceTags(ids);
    }
    this.setTags([...shown.filter((tag) => !gone.includes(tag)), ...saved]);
  }

  private setTags(resourceTags: ResourceTag[]): void {
    this.displayTags.set(resourceTags);
    this.item.update((item) => ({ ...item, resourceTags }));
  }

  private getChangedFields(): Pick<Partial<ClubMedia>, 'originalFileName' | 'tags'> {
    const { originalFileName, tags } = this.item();
    return {
      ...(this.changedFields.has('originalFileName') && { originalFileName }),
      ...(this.changedFields.has('tags') && { tags }),
    };
  }

  private saveLater(...changed: ('originalFileName' | 'tags')[]): void {
    this.cancelPendingSave();
    const { clubMediaId } = this.item();
    for (const field of changed) {
      this.changedFields.add(field);
    }
    const changes = this.getChangedFields();
    if (!clubMediaId) return;

    const save = async () => {
      this.pendingSave = undefined;
      try {
        await this.clubMedia.saveChangesClubMedia({ clubMediaId, ...changes });
        if (!this.pendingSave) {
          this.changedFields.clear();
        }
        this.saveError.set('');
      } catch (error) {
        // Saving is tried again with the next change, or when the page is closed.
        this.pendingSave ??= unsaved;
        throw error;
      }
    };
    const quietly = () =>
      save().catch((error: unknown) => {
        if (!(error instanceof RequestError)) throw error;
        this.saveError.set(error.message);
      });
    const unsaved = { save, timer: setTimeout(() => void quietly(), SAVE_DELAY_MS) };
    this.pendingSave = unsaved;
  }

  private async saveNow(): Promise<void> {
    const { pendingSave } = this;
    this.cancelPendingSave();
    await pendingSave?.save();
  }

  private cancelPendingSave(): void {
    clearTimeout(this.pendingSave?.timer);
    this.pendingSave = undefined;
  }

  private getItem(): ClubMedia {
    return this.item() as ClubMedia;
  }
}
