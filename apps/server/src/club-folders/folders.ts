import { memberLabelIds, opensTo } from '@common/folders';
import type {
  CustomPractice,
  FolderContents,
  FolderFileKey,
  SessionEntity,
  SessionFolder,
} from '@common/wire/club-folders';
import { type Fields, insist, type Named, type Session } from '../handlers';
import { marksOf } from '../sign-up/marks';
import { areaState, type World } from '../world';
import { seedFolders } from './demo';

export interface KeptFolder extends SessionFolder {
  /** The club that it belongs to; 0 for a pack of the product's own. */
  dravoVoucherId: number;
  /** Who has this offer may open it. */
  freeFolderCode?: string;
}

/** The documents of all clubs. */
export class Folders {
  readonly folders = new Map<number, KeptFolder>();
  readonly sessions = new Map<number, SessionEntity>();
  readonly media = new Map<number, CustomPractice>();

  constructor(private readonly world: World) {}

  /** Every club has one. */
  top(dravoVoucherId: number): KeptFolder {
    for (const folder of this.folders.values()) {
      if (folder.dravoVoucherId === dravoVoucherId && !folder.parentSessionFolderId) return folder;
    }
    return this.add({ dravoVoucherId, folderName: 'club home' });
  }

  add(fields: Partial<KeptFolder> & Pick<KeptFolder, 'dravoVoucherId' | 'folderName'>): KeptFolder {
    const folder: KeptFolder = {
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

  contents({ sessionFolderId }: SessionFolder): FolderContents & { folders: KeptFolder[] } {
    const isHere = (file: { sessionFolderId: number }) => file.sessionFolderId === sessionFolderId;
    return {
      folders: [...this.folders.values()].filter(
        (folder) => folder.parentSessionFolderId === sessionFolderId,
      ),
      sessions: [...this.sessions.values()].filter(isHere),
      media: [...this.media.values()].filter(isHere),
    };
  }

  /** The folder, then those around it. */
  around(folder: KeptFolder): KeptFolder[] {
    const parent = this.folders.get(folder.parentSessionFolderId);
    return parent ? [folder, ...this.around(parent)] : [folder];
  }
}

export const foldersOf = areaState((world) => {
  const folders = new Folders(world);
  seedFolders(world, folders);
  return folders;
});

/** As a request names a folder, or as it is known here. 0 is the club's top folder. */
type Id = Named | number | undefined;

/** What one person may see and change of a club's documents: the only way from an id to a folder or a file. */
export class FolderDesk {
  readonly all: Folders;
  private readonly labelIds: Set<number>;

  constructor(private readonly session: Session) {
    const { world, club, member } = session;
    this.all = foldersOf(world);
    const places = member.roles.map(({ teamId }) => ({ contactLabelId: teamId, deletedTimestamp: -1 }));
    const labels = world.teamsOf(club).map(({ teamId, parentId }) => {
      return [teamId, { contactLabelId: teamId, parentContactLabelId: parentId }] as const;
    });
    this.labelIds = memberLabelIds(places, new Map(labels));
  }

  /** The folder, as long as the person may know that it is there: what lies in a locked one is locked, too. */
  find(named: Id): KeptFolder | undefined {
    const { dravoVoucherId } = this.session.clubRecord;
    if (!Number(named ?? 0)) return this.all.top(dravoVoucherId);
    const folder = this.all.folders.get(Number(named));
    if (folder?.freeFolderCode) return this.hasPack(folder.freeFolderCode) ? folder : undefined;
    if (folder?.dravoVoucherId !== dravoVoucherId) return undefined;
    const [, ...parents] = this.all.around(folder);
    return parents.every((parent) => this.opens(parent)) ? folder : undefined;
  }

  /** The club to which a folder belongs that isn't this one's. */
  elsewhere(named: Id): number | undefined {
    const { dravoVoucherId } = this.all.folders.get(Number(named)) ?? {};
    return dravoVoucherId && dravoVoucherId !== this.session.clubRecord.dravoVoucherId
      ? dravoVoucherId
      : undefined;
  }

  open(named: Id): KeptFolder {
    const folder = this.find(named);
    insist(folder && this.opens(folder), 'You can’t open this folder');
    return folder;
  }

  /** For administrators, and for managers where they may look. The top folder and packs stay as they are. */
  edit(named: Id): KeptFolder {
    const folder = this.open(named);
    const changes = folder.parentSessionFolderId > 0 && !folder.freeFolderCode;
    insist(changes && this.session.managesSomething, 'You can’t change this folder');
    return folder;
  }

  /** Where something may be put. */
  target(named: Id): KeptFolder {
    const folder = this.open(named);
    const writes = !folder.freeFolderCode && this.session.managesSomething;
    insist(writes, 'You can’t add to this folder');
    return folder;
  }

  /** Whether it is a document of a club at all, and not a file that somebody sent. */
  has(key: Fields<FolderFileKey>): boolean {
    return !!this.record(key);
  }

  private record(key: Fields<FolderFileKey>): SessionEntity | CustomPractice | undefined {
    return 'sessionEntityId' in key
      ? this.all.sessions.get(Number(key.sessionEntityId))
      : this.all.media.get(Number(key.customPracticeId));
  }

  read(key: Fields<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.record(key);
    insist(file, 'There is no such file');
    this.open(file.sessionFolderId);
    return file;
  }

  /** One that is changed. */
  file(key: Fields<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.read(key);
    this.target(file.sessionFolderId);
    return file;
  }

  opens(folder: SessionFolder): boolean {
    return this.session.administrator || opensTo(folder, this.labelIds);
  }

  private hasPack(code: string): boolean {
    const { attributes } = marksOf(this.session.world);
    return [...attributes.values()].some(
      ({ userAccountId, name, value }) =>
        userAccountId === this.session.userId && name === 'freeFolderAccess' && value === code,
    );
  }
}
