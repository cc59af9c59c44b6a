import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, effect, inject, input, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { toMediaUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { type Attachment, BROADCAST_CHAT_ID, type SketchData } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { AttachmentPickerService, type PendingFile } from '../data/attachments/attachment-picker.service';
import { isImageUrl } from '../data/files/thumbnails';
import { StoreImageDirective } from '../directives/store-image.directive';

/**
 * Shows the files that are being uploaded to a folder, a chat or a club's newsfeed, and the attachments of the next
 * message. Set the input for the folder, the chat or the club.
 */
@Component({
  selector: 'app-upload-progress',
  imports: [ionic, NgTemplateOutlet, StoreImageDirective, TranslatePipe],
  templateUrl: './upload-progress.component.html',
  styleUrl: './upload-progress.component.css',
})
export class UploadPreviewComponent {
  private readonly picker = inject(AttachmentPickerService);
  protected readonly isImageUrl = isImageUrl;

  /** Shows the names of the files, with buttons to remove them. */
  readonly showUploadDetail = input(false);
  /** Shows the files of this club's next post. */
  readonly currentClubName = input<string>();
  /** Shows the files of a broadcast message. */
  readonly broadcast = input(false);
  readonly pendingAttachments = input<readonly Attachment[]>([]);
  readonly chatId = input<number>();
  readonly inModal = input(false);
  readonly sessionFolderId = input<number>();
  /** Emits the number of files when it changes. The height of the panel may change with it. */
  readonly probableResize = output<number>();
  readonly removeAttachment = output<{ attachment: Attachment; index: number }>();
  /** Emits true when people open the list, and false when they close it. */
  readonly listToggled = output<boolean>();

  private readonly pendingFiles = toSignal(this.picker.pendingFiles, { requireSync: true });
  /** The ids of uploads that had begun before this component was created. They may belong to an earlier post. */
  private readonly earlierUploadIds = new Set(this.pendingFiles().map(({ sendIdent }) => sendIdent));
  protected readonly files = computed(() => this.pendingFiles().filter((file) => this.isRelevantFile(file)));
  protected readonly open = signal(true);
  protected readonly showDetails = computed(() => this.inModal() || this.showUploadDetail());
  protected readonly uploadedPercent = computed(() => {
    let uploadedBytes = 0;
    let totalBytes = 0;
    for (const { progress } of this.files()) {
      uploadedBytes += progress.bytesUploaded;
      totalBytes += progress.bytesTotal;
    }
    return Math.round((100 * uploadedBytes) / Math.max(1, totalBytes));
  });
  /** True if the upload has begun. It begins when people send the post or message. */
  protected readonly isSending = computed(() => this.files().some(({ sendIdent }) => sendIdent));
  private readonly fileCount = computed(() => this.files().length);
  /** The ids of videos that the browser can't display. */
  protected readonly unplayableVideoIds = signal<ReadonlySet<string>>(new Set());
  protected readonly playingAttachment = signal<Attachment | undefined>(undefined);
  protected readonly working = signal(false);

  constructor() {
    effect(() => this.probableResize.emit(this.fileCount()));
  }

  protected removeFile(id: string): void {
    this.picker.removeFile(id);
  }

  /** Shows an icon instead of a file that the browser can't display. */
  protected fallback({ id }: PendingFile): void {
    this.unplayableVideoIds.update((ids) => new Set([...ids, id]));
  }

  protected toggleOpen(): void {
    this.open.update((open) => !open);
    this.listToggled.emit(this.open());
  }

  protected retryFailedUploads(): void {
    const folderId = this.sessionFolderId();
    if (folderId) {
      void this.picker.clubFolderAttachmentChecker(folderId);
    }
  }

  protected delete(event: Event, index: number): void {
    event.stopPropagation();
    const attachment = this.pendingAttachments()[index];
    if (attachment) {
      this.removeAttachment.emit({ attachment, index });
    }
  }

  protected playVideo(event: Event, _: SketchData, attachment: Attachment): void {
    event.stopPropagation();
    this.working.set(true);
    this.playingAttachment.set(attachment);
  }

  protected getVideoUrl({ externalFilePath = '' }: Partial<SketchData>): string {
    const isCompleteUrl = externalFilePath.includes(':');
    return isCompleteUrl ? toMediaUrl(externalFilePath) : `${Environment.mediaStorage}/${externalFilePath}`;
  }

  /** Whether a file is uploaded to the folder, the chat or the club of this panel. */
  private isRelevantFile({ ids, sendIdent }: PendingFile): boolean {
    const folderId = this.sessionFolderId();
    if (folderId) return ids.sessionFolderId === folderId;

    const chatId = this.broadcast() ? BROADCAST_CHAT_ID : this.chatId();
    if (chatId) return ids.currentChatId === chatId;

    const isOfEarlierPost = !!sendIdent && this.earlierUploadIds.has(sendIdent);
    const isOfThisClub = !!ids.currentClubName && ids.currentClubName === this.currentClubName();
    return isOfThisClub && !isOfEarlierPost;
  }
}
