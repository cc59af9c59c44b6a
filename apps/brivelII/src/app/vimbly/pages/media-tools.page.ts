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
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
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
import { fullName } from '@common/members';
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
import { hideUploadIndicator, showUploadIndicator } from './upload-indicator';

/** Changes are saved when the user has changed nothing for this time. */
const SAVE_DELAY_MS = 2000;
/** Videos that are longer than this get player controls. */
const LONG_VIDEO_SECONDS = 12;

type EditableField = 'originalFileName' | 'tags';

/** The tools for one picture or video: upload it, tag people, remove the background, stabilise or delete it. */
@Component({
  selector: 'app-media-tools',
  imports: [ionic, ModalHeadComponent, ResourceTagComponent, TranslatePipe],
  templateUrl: './media-tools.page.html',
  styleUrl: './media-tools.page.css',
  host: { '(window:pagehide)': 'saveInBackground()', '(document:visibilitychange)': 'saveInBackground()' },
})
export class MediaToolsPage extends ModalScreen<MediaToolsResult> implements OnInit, OnDestroy {
  private readonly addressBook = inject(AddressBookService);
  private readonly alerts = inject(AlertsService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly language = inject(LanguageService);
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
  /** The reason why the upload failed, or an empty text. The user can try again. */
  protected readonly uploadError = computed(() => {
    const upload = this.currentUpload();
    const errorOfUpload = upload?.status === 'FAILED' ? upload.error() || 'upload.refused' : '';
    return this.uploadStartError() || errorOfUpload;
  });
  protected readonly playing = signal(false);
  protected readonly isLong = signal(false);
  protected readonly kinds = mediaKindTags;

  protected readonly isVideo = computed(() => isVideoItem(this.item()));
  protected readonly isBusy = computed(
    () => isProcessing(this.item()) || this.removeBackground.running() || this.stabilize.running(),
  );
  protected readonly isUploading = computed(() => this.progress() < 100 || !this.item().mediaDirectory);
  /** The last part of the heading's translation key, such as "uploadVideo". */
  protected readonly heading = computed(() => {
    const action = this.file() && this.isUploading() ? 'upload' : 'edit';
    return `${action}${this.isVideo() ? 'Video' : 'Image'}`;
  });
  protected readonly pictureUrl = computed(() => this.localPicture() || pictureUrlOf(this.item()));
  protected readonly videoUrl = computed(() =>
    mediaStorageUrl(this.clubMedia.getPreviewPath(this.getItem())),
  );
  protected readonly isCompatible = computed(
    () => !this.item().mimeType || this.clubMedia.isCompatible(this.getItem()),
  );
  protected readonly canStab = computed(() => !this.item().metadata?.includes('serverStabilized'));

  private pendingSave?: {
    changes: Pick<ClubMedia, 'clubMediaId'> & Partial<ClubMedia>;
    timer: ReturnType<typeof setTimeout>;
  };
  /** The fields that the user has changed. Only these are saved, because other members may have changed the rest. */
  private readonly changedFields = new Set<EditableField>();

  /** Creates a copy without the background, and shows it in place of the original. */
  protected readonly removeBackground = new Task(async () => {
    await this.saveNow();
    const original = this.getItem();
    const originalTags = this.displayTags();
    const { destClubMedia: copy } = this.isVideo()
      ? await this.clubMedia.removeVidBackground(original.clubMediaId)
      : await this.clubMedia.removeImgBackground(original.clubMediaId);
    // Show the thumbnail of the original video until the copy has its own.
    const { thumbsDirectory } = this.isVideo() ? original : copy;
    this.item.set({ ...copy, thumbsDirectory, thumbnailStatus: 'processing' });
    this.releaseLocalPicture();
    this.displayTags.set([]);
    // Wait for the finished copy even if its tags can't be saved.
    await Promise.all([
      this.clubMedia.copyMediaTags(originalTags, copy.clubMediaId).then((tags) => this.setTags(tags)),
      this.clubMedia.removedBackgroundSub(copy.clubMediaId).then((item) => this.applyServerUpdate(item)),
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

  protected readonly removeTag = new Task((removedTag: PickedTag) => {
    const remainingTags = this.displayTags().filter((tag) => !isSameTarget(tag, removedTag));
    return this.saveTags(remainingTags);
  });

  /** A walk-on video shows only one person, so keep only the first person's tag. */
  private readonly keepOnlyOnePerson = new Task(async () => {
    const person = this.findFirstPerson();
    if (person && this.displayTags().length > 1) {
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
        if (update && update.clubMediaId === this.item().clubMediaId) {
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

  /** Prepares an item of the library: its upload may be incomplete, or its background may have to be removed. */
  private async prepareItem(item: ClubMedia): Promise<void> {
    const isUnregistered = !item.mediaDirectory && item.thumbnailStatus !== 'processing';
    if (isUnregistered) {
      await this.registerUploadedFile(item);
    }
    if (this.removeBg() || this.fromWalkOn()) {
      await this.removeBackground.run();
    }
  }

  /** Tells the server about a file that is in the media storage, but missing in the server's list. */
  private async registerUploadedFile(item: ClubMedia): Promise<void> {
    const isUploaded = await isFileInMediaStorage(item);
    if (!isUploaded) return;

    const registeredItem = await this.clubMedia.fixUploadSuccess(item).catch(() => undefined);
    if (registeredItem) {
      this.applyServerUpdate(registeredItem);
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
    hideUploadIndicator();
  }

  protected ionViewWillLeave(): void {
    showUploadIndicator();
  }

  protected hasKind(kind: MediaKind): boolean {
    return !!this.item().tags?.includes(kind);
  }

  protected renameItem(originalFileName: string): void {
    this.item.update((item) => ({ ...item, originalFileName }));
    this.saveLater('originalFileName');
  }

  protected async toggleKind(kind: MediaKind): Promise<void> {
    const becomesWalkOn = kind === 'WALKON' && !this.hasKind(kind);
    if (becomesWalkOn && !(await this.confirmSinglePerson())) return;

    this.item.update((item) => ({ ...item, tags: toggleKindTag(item.tags, kind) }));
    this.saveLater('tags');
    if (becomesWalkOn) {
      void this.keepOnlyOnePerson.run();
    }
  }

  /** Asks before tags are removed, because the app then no longer warns of people who don't want to appear in public. */
  private async confirmSinglePerson(): Promise<boolean> {
    const person = this.findFirstPerson();
    const losesTags = !!person && this.displayTags().length > 1;
    if (!losesTags) return true;

    const name = fullName(this.addressBook.getContactSync(person.targetId) ?? person);
    const question = this.language.text('mediaTools.onlyOnePersonMore', { name });
    return this.alerts.confirm('mediaTools.onlyOnePerson', question, 'mediaTools.removeTags');
  }

  private findFirstPerson(): ResourceTag | undefined {
    return this.displayTags().find(({ targetType }) => targetType === 'USER_ACCOUNT');
  }

  protected async openTools(event: Event): Promise<void> {
    const canStabilize = this.canStab() && !this.isBusy();
    const choice = await this.modals.open(
      mediaMenu,
      { choices: ['stabilize'], disabled: canStabilize ? [] : ['stabilize'] },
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
    const isDeleted = await this.mediaEditor.deleteItems([item]);
    if (!isDeleted) return;

    this.cancelPendingSave();
    await this.close({ without: item.clubMediaId });
  }

  protected async retryUpload(): Promise<void> {
    const upload = this.currentUpload();
    const file = this.file();
    if (upload) {
      await this.continueUpload(upload);
    } else if (file) {
      await this.uploadFile(file);
    }
  }

  private async continueUpload(upload: ClubMediaUpload): Promise<void> {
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
    // Keep the name and tags that the user has already entered, for example before a failed upload.
    const { originalFileName = file.name, tags } = this.item();
    const newItem: Partial<ClubMedia> = { originalFileName, mimeType: file.type };
    if (tags) {
      newItem.tags = tags;
    }
    this.item.set(newItem);
    const preview = await this.filePreviews.createPreview(file);
    if ('fault' in preview) {
      this.uploadStartError.set(preview.fault);
      return;
    }

    this.releaseLocalPicture();
    this.localPicture.set(preview.imageSrc ?? '');
    try {
      const upload = file.type.includes('video')
        ? await this.clubMedia.uploadVideoSelected(file)
        : await this.clubMedia.uploadImgSelected(file);
      if (upload) {
        this.showUpload(upload, file);
      } else {
        this.uploadStartError.set('mediaLibrary.wrongType');
      }
    } catch (error) {
      this.uploadStartError.set(uploadErrorMessage(error));
    }
  }

  /** Shows the library's new item, and the progress of its upload. */
  private showUpload(upload: ClubMediaUpload, file: File): void {
    const { originalFileName, tags } = this.item();
    this.item.update((item) => ({ ...upload.getClubMedia(), ...item }));
    // The name and tags couldn't be saved before the item existed.
    const wasRenamedOrTagged = originalFileName !== file.name || !!tags;
    if (wasRenamedOrTagged) {
      this.saveLater('originalFileName', 'tags');
    }
    this.currentUpload.set(upload);
    upload
      .getUploadProgress()
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((fraction) => this.progress.set(Math.floor(fraction * 100)));
    this.clubMedia
      .whenAddedToLibrary(upload)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe(() => this.finishUpload());
  }

  private finishUpload(): void {
    this.currentUpload.set(undefined);
    this.uploadStartError.set('');
    this.progress.set(100);
    if (this.removeBg()) {
      void this.removeBackground.run();
    }
  }

  private releaseLocalPicture(): void {
    if (this.localPicture()) {
      URL.revokeObjectURL(this.localPicture());
    }
    this.localPicture.set('');
  }

  /**
   * Shows the server's version of the item, with the user's unsaved changes. If the server sends no tags, the previous
   * tags stay.
   */
  private applyServerUpdate(update: ClubMedia): void {
    const unsavedChanges = this.pendingSave ? this.getChangedFields() : {};
    const resourceTags = update.resourceTags.length ? update.resourceTags : this.displayTags();
    this.item.update((item) => ({ ...item, ...update, ...unsavedChanges, resourceTags: [...resourceTags] }));
    this.displayTags.set(resourceTags);
    this.playing.set(false);
  }

  /** Saves new tags and deletes those that are no longer selected. */
  private async saveTags(selectedTags: readonly PickedTag[]): Promise<void> {
    const { clubMediaId } = this.getItem();
    const previousTags = this.displayTags();
    const hasTag = (tags: readonly PickedTag[], searchedTag: PickedTag) =>
      tags.some((tag) => isSameTarget(tag, searchedTag));
    const removedTags = previousTags.filter((tag) => !hasTag(selectedTags, tag));
    const keptTags = previousTags.filter((tag) => hasTag(selectedTags, tag));
    const newTags = selectedTags.filter((tag) => !hasTag(previousTags, tag));

    const tagsToSave = getTagArray(newTags.map((tag) => ({ ...tag, clubMediaId, fromVimbly: true })));
    const savedTags = tagsToSave.length ? await this.clubMedia.addMediaTags(tagsToSave) : [];
    const removedIds = removedTags.flatMap(({ resourceTagId }) => resourceTagId ?? []);
    if (removedIds.length) {
      await this.clubMedia.removeResourceTags(removedIds);
    }
    this.setTags([...keptTags, ...savedTags]);
  }

  private setTags(resourceTags: ResourceTag[]): void {
    this.displayTags.set(resourceTags);
    this.item.update((item) => ({ ...item, resourceTags }));
  }

  private getChangedFields(): Pick<Partial<ClubMedia>, EditableField> {
    const { originalFileName, tags } = this.item();
    const changes: Pick<Partial<ClubMedia>, EditableField> = {};
    if (this.changedFields.has('originalFileName')) {
      changes.originalFileName = originalFileName;
    }
    if (this.changedFields.has('tags')) {
      changes.tags = tags;
    }
    return changes;
  }

  /** Saves the changed fields after a short delay. Each further change starts the delay again. */
  private saveLater(...fields: EditableField[]): void {
    this.cancelPendingSave();
    const { clubMediaId } = this.item();
    for (const field of fields) {
      this.changedFields.add(field);
    }
    if (!clubMediaId) return;

    const changes = { clubMediaId, ...this.getChangedFields() };
    const timer = setTimeout(() => void this.saveAndShowError(), SAVE_DELAY_MS);
    this.pendingSave = { changes, timer };
  }

  private async saveAndShowError(): Promise<void> {
    try {
      await this.saveNow();
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.saveError.set(error.message);
    }
  }

  /** Saves the pending changes immediately, if there are any. */
  private async saveNow(): Promise<void> {
    const { pendingSave } = this;
    if (!pendingSave) return;

    this.cancelPendingSave();
    try {
      await this.clubMedia.saveChangesClubMedia(pendingSave.changes);
      const hasNewChanges = !!this.pendingSave;
      if (!hasNewChanges) {
        this.changedFields.clear();
      }
      this.saveError.set('');
    } catch (error) {
      // Saving is tried again with the next change, or when the page is closed.
      this.pendingSave ??= pendingSave;
      throw error;
    }
  }

  private cancelPendingSave(): void {
    clearTimeout(this.pendingSave?.timer);
    this.pendingSave = undefined;
  }

  private getItem(): ClubMedia {
    return this.item() as ClubMedia;
  }
}
