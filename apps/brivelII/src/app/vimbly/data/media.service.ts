import { inject, Injector, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject, distinctUntilChanged, map, type Observable, skip } from 'rxjs';
import { mediaUpload } from '../vimbly.screens';
import { CollectionUploadsService } from './collection-uploads.service';
import { separateRefusedFiles } from './media-item';
import { PostCollectionsService } from './post-collections.service';
import { PostPublisherService } from './post-publisher.service';
import { createItem, isSameFile, isUploaded, type PostUpload, type TempPostItem } from './post-upload';
import { type PickedTag } from './resource-tags';

export type UploadScreen = 'collection' | 'collection-info' | 'media-tags';

/** The id of the modal for uploads, which is also its CSS class. */
const UPLOAD_MODAL = 'media-upload-modal';

/**
 * Collects photos and videos for a post in the newsfeed, and uploads them as soon as they are picked. Each club has its
 * own collection, which is only uploaded while the user is in that club.
 */
@Service()
export class MediaService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly collections = inject(PostCollectionsService);
  private readonly modalController = inject(ModalController);
  private readonly platform = inject(PlatformService);
  private readonly modals = inject(ModalService);
  private readonly postPublisher = inject(PostPublisherService);
  private readonly toasts = inject(ToastService);
  private readonly uploads = inject(CollectionUploadsService);

  private readonly uploadStatus = new BehaviorSubject('');
  /** The ids of collections whose error message the user has already seen. */
  private readonly uploadFailed = new Set<string>();
  private readonly publishingCollections = new Set<string>();
  /** The clubs in which the user was already asked whether to continue with unpublished collections. */
  private readonly clubsWithOfferedPosts = new Set<string>();

  /** The photos and videos for a new post in the current club's newsfeed. Undefined until the first file is picked. */
  readonly currentNewsfeedPost: Observable<PostUpload | undefined> = this.collections.currentCollection;
  /** "show-banner" while the files of a post are uploaded before it is published, then "completed" or "failed". */
  readonly mediaUploadProgress: Observable<string> = this.uploadStatus;

  /** The visible page of the modal for uploads. */
  readonly whichPage = new BehaviorSubject<UploadScreen>('collection');

  constructor() {
    this.uploads.finishedItems.subscribe((club) => void this.publishIfComplete(club));
    this.uploads.failures.subscribe((collection) => void this.showErrorMessage(collection));
    this.clubs.currentClubChanges.pipe(skip(1)).subscribe(({ club }) => void this.continueInClub(club));
    const signedInUserChanges = this.account.currentUser.pipe(
      map(({ userAccountId }) => userAccountId),
      distinctUntilChanged(),
      skip(1),
    );
    signedInUserChanges.subscribe(() => {
      this.collections.clear();
      this.clubsWithOfferedPosts.clear();
    });
  }

  updatePage(page: UploadScreen): void {
    this.whichPage.next(page);
  }

  async createModal(): Promise<void> {
    const cssClass = this.platform.isNative ? [UPLOAD_MODAL] : ['modal-fullscreen-right', UPLOAD_MODAL];
    await this.modals.open(mediaUpload, {}, { ...sidePanel, id: UPLOAD_MODAL, cssClass });
  }

  /** Adds picked files and uploads them. An alert names the files that can't be used. */
  async addMedia(files: readonly File[]): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const translate = (key: string) => this.language.text(key);
    const { acceptedFiles, refusals } = separateRefusedFiles(files, translate);
    const newItems = this.addItems(club, acceptedFiles);
    // Process the files one after another, because a phone can't hold forty large photos in memory.
    for (const [key, file] of newItems) {
      const problem = await this.uploads.previewAndUpload(key, file);
      if (problem) {
        refusals.push(`${file.name}: ${translate(problem)}`);
      }
    }
    if (!refusals.length) return;

    await this.modals.whenAllOpened();
    void this.alerts.showMessage('mediaLibrary.notAdded', refusals.join('\n'));
  }

  /**
   * Creates an item for each file, and returns the files with the keys of their items. A missing file that the user
   * picks again keeps its previous item.
   */
  private addItems(club: string, files: readonly File[]): [key: string, file: File][] {
    const previousItems = this.collections.collectionOf(club)?.data.tempPostItems ?? [];
    const missingItems = new Set(previousItems.filter(({ missing }) => missing));
    const newItems: TempPostItem[] = [];
    const fileByKey = new Map<string, File>();
    for (const file of files) {
      const missingItem = [...missingItems].find((item) => isSameFile(item, file));
      if (missingItem) {
        missingItems.delete(missingItem);
        fileByKey.set(missingItem.key, file);
      } else {
        const newItem = createItem(file);
        newItems.push(newItem);
        fileByKey.set(newItem.key, file);
      }
    }
    this.uploads.addFiles(fileByKey);
    const markAsPicked = (item: TempPostItem) =>
      fileByKey.has(item.key) ? { ...item, missing: false } : item;
    this.collections.changeCollection(club, ({ tempPostItems }) => ({
      tempPostItems: [...tempPostItems.map(markAsPicked), ...newItems],
    }));
    return [...fileByKey];
  }

  theCaption(caption: string): void {
    const { club } = this.clubs.getCurrentClub();
    this.collections.changeCollection(club, () => ({ caption }));
  }

  setItemCaption(key: string, caption: string): void {
    this.collections.changeItem(key, { caption });
    this.collections.storeCollection(key);
  }

  /** Changes the tags of one item, or of the whole collection if there is no key. */
  updateCheckedList(displayTags: readonly PickedTag[], itemKey?: string): void {
    if (itemKey) {
      this.collections.changeItem(itemKey, { displayTags });
      this.collections.storeCollection(itemKey);
    } else {
      this.collections.changeCollection(this.clubs.getCurrentClub().club, () => ({ displayTags }));
    }
  }

  /**
   * Removes an item from the collection. A running upload is cancelled, and an uploaded file is deleted from the
   * library.
   */
  remove(key: string): Promise<void> {
    return this.uploads.remove(key);
  }

  /** Marks the collection as ready. The post appears as soon as all files are uploaded. */
  async checkHasFinishedUpload(): Promise<void> {
    const collection = this.collections.getCurrentCollection();
    if (!collection?.data.tempPostItems.length) return;

    this.uploadFailed.delete(collection.uuid);
    this.collections.setCollection({ ...collection, publishing: true });
    this.collections.storeCollection();
    this.uploadStatus.next('show-banner');
    this.uploads.retryFailedUploads(collection);
    await this.publishIfComplete(collection.club);
  }

  /** Offers to continue with collections that weren't published before the app was closed. */
  async finishPendingPosts(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    if (!club || this.clubsWithOfferedPosts.has(club)) return;

    this.clubsWithOfferedPosts.add(club);
    try {
      const collections = await this.collections.loadUnpublishedCollections(club);
      if (collections.length) {
        await this.offerToContinue(collections);
      }
    } catch (error) {
      // The user has switched clubs. Ask again when they return.
      if (!(error instanceof RequestError)) throw error;
      this.clubsWithOfferedPosts.delete(club);
    }
  }

  private async offerToContinue(collections: readonly PostUpload[]): Promise<void> {
    const question = this.language.text('mediaUpload.pendingPosts', { count: collections.length });
    const answer = await this.alerts.ask('', question, { no: 'No', yes: 'Yes', cancel: '' });
    if (answer === 'yes') {
      await this.continueCollections(collections);
    }
    // Without an answer, the collections stay on the device, and the user is asked again at the next start.
    if (answer === 'no') {
      await this.collections.deleteFromDevice(collections);
    }
  }

  /** Publishes collections for which the user had already tapped "Publish". For all others, the upload page opens. */
  private async continueCollections(storedCollections: readonly PostUpload[]): Promise<void> {
    for (const storedCollection of storedCollections) {
      const { club } = storedCollection;
      // A club can have only one collection at a time. The user is asked about the next one when the app starts again.
      const hasCollection = !!this.collections.collectionOf(club)?.data.tempPostItems.length;
      if (hasCollection) continue;

      this.collections.restoreCollection(storedCollection);
      await this.uploads.restoreItems(storedCollection);
      if (this.collections.collectionOf(club)?.publishing) {
        this.uploadStatus.next('show-banner');
        await this.publishIfComplete(club);
      } else {
        void this.createModal();
      }
    }
  }

  /**
   * Continues with the club's collection when the user switches to the club. If there is none, offers stored
   * collections.
   */
  private async continueInClub(club: string): Promise<void> {
    const collection = this.collections.collectionOf(club);
    if (!collection) return this.finishPendingPosts();

    await this.collections.storeAfterClubChange();
    this.uploads.startWaitingUploads(collection);
    await this.publishIfComplete(club);
  }

  /** Publishes the post if all files are uploaded and the user is in the club. */
  private async publishIfComplete(club: string): Promise<void> {
    const collection = this.collections.collectionOf(club);
    const items = collection?.data.tempPostItems ?? [];
    const isComplete = items.every(isUploaded);
    if (!collection?.publishing || !isComplete) return;
    if (!items.length) {
      this.collections.setCollection({ ...collection, publishing: false });
      this.uploadStatus.next('');
      return;
    }
    const { uuid } = collection;
    const isAlreadyHandled = this.publishingCollections.has(uuid) || this.uploadFailed.has(uuid);
    if (!this.collections.isInCurrentClub(collection) || isAlreadyHandled) return;

    const deletedCount = await this.publishCollection(collection);
    if (deletedCount) {
      void this.toasts.presentToast(this.language.text('mediaUpload.deleted', { count: deletedCount }));
      await this.publishIfComplete(club);
    }
  }

  /**
   * Publishes the post and returns 0. If the server refuses the post because photos were deleted from the library,
   * returns the number of these photos. The caller can then try again without them.
   */
  private async publishCollection(collection: PostUpload): Promise<number> {
    this.publishingCollections.add(collection.uuid);
    try {
      const publishedPost = await this.postPublisher.publish(collection);
      await this.finishCollection(collection, publishedPost);
      return 0;
    } catch (error) {
      return await this.removeDeletedItemsOrShowError(collection, error);
    } finally {
      this.publishingCollections.delete(collection.uuid);
    }
  }

  /**
   * Handles an error while publishing. If photos were deleted from the library, removes them from the collection, and
   * returns their number. Shows any other error, and returns 0.
   */
  private async removeDeletedItemsOrShowError(collection: PostUpload, error: unknown): Promise<number> {
    if (!(error instanceof RequestError)) {
      console.error('An error occurred:', error);
    }
    if (!this.collections.isInCurrentClub(collection)) return 0;

    const isRefused = error instanceof RequestError && error.reason === 'refused';
    if (!isRefused) {
      await this.showErrorMessage(collection);
      return 0;
    }
    const deletedCount = await this.uploads.removeDeletedItems(collection).catch(() => 0);
    if (!deletedCount) {
      await this.showErrorMessage(collection, error.message);
    }
    return deletedCount;
  }

  /** Starts a new collection, shows the post in the newsfeed, and offers to open it. */
  private async finishCollection(collection: PostUpload, post: NewsfeedPost): Promise<void> {
    const remainingItems = this.collections.startNextCollection(collection);
    this.uploadStatus.next('completed');
    await this.collections.deleteFromDevice([collection]);
    this.collections.storeCollection();

    const { NewsfeedService } = await import('@app/newsfeed/data/newsfeed.service');
    const newsfeed = this.injector.get(NewsfeedService);
    await newsfeed.mergeNew([post], { keepOldPosts: true });
    const topModal = await this.modalController.getTop();
    if (topModal?.id === UPLOAD_MODAL && !remainingItems.length) {
      await topModal.dismiss();
    }
    // Don't wait for the answer, so that the next collection can continue.
    void this.offerToViewPost(collection, () => newsfeed.openPost(post.newsfeedPostId));
  }

  private async offerToViewPost({ data }: PostUpload, openPost: () => Promise<unknown>): Promise<void> {
    const pictureUrl = `${Environment.mediaStorage}/${data.tempPostItems[0]?.thumbsDirectory}/d.png`;
    const wantsToView = await this.alerts.confirm(
      'mediaUpload.done',
      markup`<img src="${pictureUrl}" alt="">`,
      'mediaUpload.view',
      'mediaUpload.dismiss',
    );
    if (wantsToView) {
      await openPost();
    }
  }

  /** Tells the user once that publishing failed. `reason` is the server's explanation. */
  private async showErrorMessage(collection: PostUpload, reason?: string): Promise<void> {
    if (this.uploadFailed.has(collection.uuid)) return;

    this.uploadFailed.add(collection.uuid);
    this.uploadStatus.next('failed');
    this.collections.stopPublishing(collection);
    const wantsToOpen = await this.alerts.confirm(
      'Error Saving Post',
      'Please open the post to edit and try again',
      'mediaUpload.openPost',
      undefined,
      { subHeader: reason },
    );
    if (!wantsToOpen) return;

    const topModal = await this.modalController.getTop();
    if (topModal?.id !== UPLOAD_MODAL) {
      // Don't wait until the modal is closed, because the user may publish again from there.
      void this.createModal();
    }
  }
}
