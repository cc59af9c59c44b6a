import { inject, Service } from '@angular/core';
import { CRICKET, RUGBY } from '@common/sports';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject, type Observable } from 'rxjs';
import { ModalService } from '../modal.service';
import { freeFolder } from '../shared.screens';
import { UserAttributesService } from './user-attributes.service';

/** A folder with drills that new clubs can get for free. Its texts are translation keys. */
export interface FreeFolderPack {
  freeFolderCode: string;
  folderTitle: string;
  sessionFolderId: number;
  sportCodeId: number;
  imageSrc: string;
  boastText: string;
  masterClassText: string;
}

const freeFolderArr: readonly FreeFolderPack[] = [
  {
    freeFolderCode: 'cricketPack',
    folderTitle: 'FREE Cricket Drills',
    sessionFolderId: 13981681,
    sportCodeId: CRICKET,
    imageSrc: './assets/gfx/folders/free-folder-cricket.png',
    boastText: '13 FREE cricket drills',
    masterClassText: 'Masterclass pack',
  },
  {
    freeFolderCode: 'rugbyPack',
    folderTitle: 'FREE Rugby Drills',
    sessionFolderId: 13996909,
    sportCodeId: RUGBY,
    imageSrc: './assets/gfx/folders/free-folder-rugby.png',
    boastText: '15 FREE rugby drills',
    masterClassText: 'Masterclass pack',
  },
];

/** Provides the free folders with drills, and data that the pages of the club's documents share. */
@Service()
export class ClubFolderService {
  private readonly attributes = inject(UserAttributesService);
  private readonly modals = inject(ModalService);

  private freeFolderInfo?: FreeFolderPack;
  private viewType: 'LISTVIEW' | 'GRIDVIEW' = 'LISTVIEW';
  private freeFolderSportId = 0;
  private readonly changedFolderId = new BehaviorSubject(0);

  /** Emits the id of a folder when its content has changed. */
  readonly canUpdate: Observable<number> = this.changedFolderId;

  /** Returns the free folder with this code. Without a code, it returns the one that was requested last. */
  getFreeFolderInfo(code?: string): FreeFolderPack | undefined {
    if (!code) return this.freeFolderInfo;

    const pack = freeFolderArr.find(({ freeFolderCode }) => freeFolderCode === code);
    if (pack) {
      this.freeFolderInfo = pack;
    }
    return pack;
  }

  /** Whether this folder is one of the free ones. */
  checkIfBonus(folderId: number): boolean {
    return freeFolderArr.some(({ sessionFolderId }) => sessionFolderId === folderId);
  }

  /** Records that a person's club should get the free folder for which they signed up. */
  setGotFoldersAttribute(
    code: string,
    { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>,
    userAccountId: number,
  ): void {
    void this.attributes.record({
      attributeId: -1,
      userAccountId,
      dravoVoucherId,
      created: -1,
      edited: -1,
      name: 'freeFolderAccess',
      value: code,
    });
  }

  async openFreeFolderModal(freeFolderCode: string, currentClub: ClubRecord): Promise<void> {
    await this.modals.open(freeFolder, { freeFolderCode, currentClub }, { cssClass: 'free-folder-modal' });
  }

  setDisplayType(type: 'LISTVIEW' | 'GRIDVIEW'): void {
    this.viewType = type;
  }

  getDisplayType(): 'LISTVIEW' | 'GRIDVIEW' {
    return this.viewType;
  }

  setFolderCodeId(id: number): void {
    this.freeFolderSportId = id;
  }

  getFolderCodeId(): number | false {
    return this.freeFolderSportId || false;
  }

  /** Tells all open pages of this folder to load it again. */
  setUpdateParent(folderId: number): void {
    this.changedFolderId.next(folderId);
  }
}
