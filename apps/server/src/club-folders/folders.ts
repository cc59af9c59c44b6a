import type { CustomPractice, FolderContents, SessionEntity, SessionFolder } from '@common/wire/club-folders';
import { areaState } from '../area-state';
import type { World } from '../world';
import { seedFolders } from './demo';

export interface StoredFolder extends SessionFolder {
  /** The club to which the folder belongs, or 0 for a free pack. */
  dravoVoucherId: number;
  /**
   * If the folder is a free pack of drills, the code of this pack. Clubs that have accepted the pack can open the
   * folder.
   */
  freeFolderCode?: string;
}

/** The folders and files of all clubs. */
export class Folders {
  readonly folders = new Map<number, StoredFolder>();
  readonly sessions = new Map<number, SessionEntity>();
  readonly media = new Map<number, CustomPractice>();

  constructor(private readonly world: World) {}

  /** Returns the top folder of a club, and creates it if necessary. */
  topFolderOf(dravoVoucherId: number): StoredFolder {
    for (const folder of this.folders.values()) {
      if (folder.dravoVoucherId === dravoVoucherId && !folder.parentSessionFolderId) return folder;
    }
    return this.addFolder({ dravoVoucherId, folderName: 'club home' });
  }

  addFolder(
    fields: Partial<StoredFolder> & Pick<StoredFolder, 'dravoVoucherId' | 'folderName'>,
  ): StoredFolder {
    const folder: StoredFolder = {
      sessionFolderId: fields.sessionFolderId ?? this.world.nextId('sessionFolder'),
      parentSessionFolderId: 0,
      contactLabelIds: [],
      isEncrypted: !!fields.contactLabelIds?.length,
      authorId: 0,
      description: '',
      icon: '',
      live: true,
      boughtCount: 0,
      pricingTier: 0,
      receivedFrom: null,
      sharedFolder: false,
      shareSubFolders: false,
      sharedUsers: [],
      subFolders: [],
      ...fields,
    };
    this.folders.set(folder.sessionFolderId, folder);
    return folder;
  }

  addSession(fields: Omit<SessionEntity, 'sessionEntityId'>): SessionEntity {
    const session = { sessionEntityId: this.world.nextId('sessionEntity'), ...fields };
    this.sessions.set(session.sessionEntityId, session);
    return session;
  }

  addMedia(fields: Omit<CustomPractice, 'customPracticeId'>): CustomPractice {
    const media = { customPracticeId: this.world.nextId('customPractice'), ...fields };
    this.media.set(media.customPracticeId, media);
    return media;
  }

  contentsOf({ sessionFolderId }: SessionFolder): FolderContents & { folders: StoredFolder[] } {
    const isInFolder = (file: { sessionFolderId: number }) => file.sessionFolderId === sessionFolderId;
    const subfolders = [...this.folders.values()].filter(
      (folder) => folder.parentSessionFolderId === sessionFolderId,
    );
    return {
      folders: subfolders,
      sessions: [...this.sessions.values()].filter(isInFolder),
      media: [...this.media.values()].filter(isInFolder),
    };
  }

  /** Returns the folder, the folder that contains it, and so on up to the club’s top folder. */
  withParents(folder: StoredFolder): StoredFolder[] {
    const parent = this.folders.get(folder.parentSessionFolderId);
    return parent ? [folder, ...this.withParents(parent)] : [folder];
  }
}

export const foldersOf = areaState((world) => {
  const folders = new Folders(world);
  seedFolders(world, folders);
  return folders;
});
