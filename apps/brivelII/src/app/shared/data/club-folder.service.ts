import { inject, Injectable } from '@angular/core';
import { CRICKET, RUGBY } from '@common/sports';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject, type Observable } from 'rxjs';
import { ModalService } from '../modal.service';
import { freeFolder } from '../shared.screens';
import { UserAttributesService } from './user-attributes.service';

/** A folder of drills that a new club may have for nothing. Its texts are keys of the dictionary. */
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

/** The free packs of drills, and what the pages of the club's documents share. */
@Injectable({ providedIn: 'root' })
export class ClubFolderService {
  private readonly attributes = inject(UserAttributesService);
  private readonly modals = inject(ModalService);

  private freeFolderInfo?: FreeFolderPack;
  private viewType: 'LISTVIEW' | 'GRIDVIEW' = 'LISTVIEW';
  private freeFolderSportId = 0;
  private readonly changed = new BehaviorSubject(0);

  /** Ids of folders whose contents changed. */
  readonly canUpdate: Observable<number> = this.changed;

  /** The pack of that code; without a code the one that was asked for last. */
  getFreeFolderInfo(code?: string): FreeFolderPack | undefined {
    if (!code) return this.freeFolderInfo;
    const pack = freeFolderArr.find(({ freeFolderCode }) => freeFolderCode === code);
    this.freeFolderInfo = pack ?? this.freeFolderInfo;
    return pack;
  }

  /** Whether a folder of that id is one of the free packs. */
  checkIfBonus(folderId: number): boolean {
    return freeFolderArr.some(({ sessionFolderId }) => sessionFolderId === folderId);
  }

  /** Gives the pack to the club of a person who came for it. */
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

  /** Tells the open pages of that folder to load it again. */
  setUpdateParent(folderId: number): void {
    this.changed.next(folderId);
  }
}
