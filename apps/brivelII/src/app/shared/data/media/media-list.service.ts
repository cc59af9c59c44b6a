import { inject, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import type { Request } from '@common/wire/wire';
import { BehaviorSubject } from 'rxjs';

const isProductPhoto = ({ tags }: ClubMedia) => !!tags?.includes('PRODUCT');

/** The photos and videos that pages show at the moment, and a copy of the whole library. */
@Service()
export class MediaListService {
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });

  /** Undefined while the list is loading. */
  readonly currentList = this.clubs.createClubState<ClubMedia[]>();
  /** The whole library, as the server sent it last. It is kept because a large library has several megabytes. */
  private readonly cachedLibrary = this.clubs.createClubState<{ name: string; clubMedia: ClubMedia[] }>();
  /** Emits each item that has changed. */
  readonly changedItem = new BehaviorSubject<ClubMedia | undefined>(undefined);
  /** See `ClubMediaService.mediaSearch`. */
  readonly selectedList = signal('club');

  /**
   * Whether the person may see the whole library, like administrators and the people who manage the club's social
   * media.
   */
  get hasClubMediaOption(): boolean {
    return this.rights().canManageMedia;
  }

  /** Loads the whole library. The server sends the items only if they have changed since the last request. */
  async loadLibrary(): Promise<ClubMedia[]> {
    const cached = this.cachedLibrary.value;
    const request: Request<'getClubMedia'> = { excludeCreatomate: true };
    if (cached) {
      request.known = cached.name;
    }
    const answer = await this.socket.request('getClubMedia', request);
    const clubMedia = answer.clubMedia ?? cached?.clubMedia ?? [];
    this.cachedLibrary.next({ name: answer.name, clubMedia });
    return clubMedia;
  }

  /** Loads the photos and videos of one person. */
  async loadItemsOf(userAccountId: number): Promise<ClubMedia[]> {
    const request = { userAccountId, excludeCreatomate: true } as const;
    const { userClubMedia } = await this.socket.request('getUserClubMedia', request);
    return userClubMedia;
  }

  /** Removes items from the current list, but not from the server. */
  removeItems(...clubMediaIds: number[]): void {
    const removedIds = new Set(clubMediaIds);
    this.currentList.next(this.currentList.value?.filter((item) => !removedIds.has(item.clubMediaId)));
  }

  /** Updates the tags in the current list. */
  updateTags(tagsOf: (item: ClubMedia) => ResourceTag[]): void {
    this.currentList.next(this.currentList.value?.map((item) => ({ ...item, resourceTags: tagsOf(item) })));
  }

  /** Tells the rest of the app about a new or changed item. */
  updateItem(item: ClubMedia): void {
    this.changedItem.next(item);
    const list = this.currentList.value;
    if (!list || isProductPhoto(item)) return;

    const isChangedItem = ({ clubMediaId }: ClubMedia) => clubMediaId === item.clubMediaId;
    if (list.some(isChangedItem)) {
      this.currentList.next(list.map((listedItem) => (isChangedItem(listedItem) ? item : listedItem)));
    } else if (this.belongsInCurrentList(item)) {
      this.currentList.next([item, ...list]);
    }
  }

  /** Whether a new item belongs in the current list. */
  private belongsInCurrentList({ userAccountId }: ClubMedia): boolean {
    const isOwnItem = userAccountId === Number(this.user().userAccountId);
    if (!this.hasClubMediaOption) return isOwnItem;
    if (this.selectedList() === 'club') return true;
    return this.selectedList() !== 'vimbly' && isOwnItem;
  }

  /** Loads all items that the person may see, independently of the selected list. */
  async loadAllItems(): Promise<readonly ClubMedia[]> {
    return this.hasClubMediaOption ? this.loadLibrary() : this.loadItemsOf(this.user().userAccountId);
  }

  /** Shows these items, except for photos of products. */
  showList(list: ClubMedia[]): void {
    this.currentList.next(list.filter((item) => !isProductPhoto(item)));
  }
}
