import { inject, Service } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ClubMedia } from '@common/wire/media';
import { distinctUntilChanged, filter, firstValueFrom, map, merge } from 'rxjs';
import { MediaListService } from './media-list.service';
import { sortPreviewFiles } from './preview-files';

const PROCESSING_CHECK_INTERVAL_MS = 15_000;

/** Follows the server while it processes photos and videos, and updates them in the list. */
@Service()
export class MediaProcessingService {
  private readonly mediaList = inject(MediaListService);
  private readonly platform = inject(PlatformService);
  private readonly socket = inject(WebsocketService);

  /** The ids of items that the server is still processing, and for which a page waits. */
  private readonly awaitedIds = new Set<number>();

  constructor() {
    this.clubMediaSubs();
  }

  /** Updates items while the server processes them. */
  private clubMediaSubs(): void {
    this.socket.pushes('sendLastFrame').subscribe(({ destClubMedia }) => {
      this.showProcessing(destClubMedia, 'original.png');
    });
    this.socket.pushes('sendLastFrameDone').subscribe(({ destClubMedia }) => {
      this.showProcessing(destClubMedia, 'b.png');
    });
    const safariFileReady = this.socket.pushes('hvecDone').pipe(filter(() => this.platform.isSafari));
    const allFilesReady = this.socket.pushes('webmHvecDone');
    merge(safariFileReady, allFilesReady).subscribe(({ destClubMedia }) => {
      this.mediaList.updateItem(sortPreviewFiles(destClubMedia, this.platform.isSafari));
    });
    // Without a connection, the app may have missed messages of the server.
    this.socket.socketConnected
      .pipe(
        map((state) => state === 'isOpenWs'),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => this.checkProcessedItems());
  }

  private showProcessing(item: ClubMedia, previewFileName: string): void {
    this.mediaList.updateItem({
      ...sortPreviewFiles(item, this.platform.isSafari),
      previewImage: `${item.thumbsDirectory}/${previewFileName}`,
      thumbnailStatus: 'processing',
    });
  }

  private checkProcessedItems(): void {
    // Ignore errors, because the next check follows soon.
    this.publishProcessedItems().catch(() => undefined);
  }

  /** Asks the server which items it has processed in the meantime, and updates them in the list. */
  private async publishProcessedItems(): Promise<void> {
    const processingItems = (this.mediaList.currentList.value ?? []).filter(isBeingProcessed);
    const idsToCheck = new Set([
      ...this.awaitedIds,
      ...processingItems.map(({ clubMediaId }) => clubMediaId),
    ]);
    if (!idsToCheck.size) return;

    const allItems = await this.mediaList.loadAllItems();
    for (const item of allItems) {
      if (idsToCheck.has(item.clubMediaId) && !isBeingProcessed(item)) {
        this.mediaList.updateItem(sortPreviewFiles(item, this.platform.isSafari));
      }
    }
  }

  /** Resolves with the item when the server has processed it. */
  async waitUntilProcessed(clubMediaId: number): Promise<ClubMedia> {
    const isProcessed = (item?: ClubMedia): item is ClubMedia =>
      item?.clubMediaId === clubMediaId && item.thumbnailStatus === 'success';
    this.awaitedIds.add(clubMediaId);
    // Check regularly, because the server's message may have been missed or may have arrived too early.
    const checkTimer = setInterval(() => this.checkProcessedItems(), PROCESSING_CHECK_INTERVAL_MS);
    try {
      return await firstValueFrom(this.mediaList.changedItem.pipe(filter(isProcessed)));
    } finally {
      clearInterval(checkTimer);
      this.awaitedIds.delete(clubMediaId);
    }
  }
}

const isBeingProcessed = ({ thumbnailStatus }: ClubMedia) =>
  thumbnailStatus === 'processing' || thumbnailStatus === 'stabilizingVideo';
