import { isFolderOpenTo, memberLabelIds } from '@common/folders';
import type { CustomPractice, FolderFileKey, SessionEntity, SessionFolder } from '@common/wire/club-folders';
import { refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { marksOf, packOffer } from '../sign-up/marks';
import { type Folders, foldersOf, type StoredFolder } from './folders';

/** A folder’s id from a request or from the server. 0 is the club’s top folder. */
type FolderId = UntrustedId | number | undefined;

/** What the person may see and change of a club’s documents. This is the only way from an id to a folder or file. */
export class FolderAccess {
  readonly storage: Folders;
  private readonly labelIds: Set<number>;

  constructor(private readonly session: Session) {
    const { world, club, member } = session;
    this.storage = foldersOf(world);
    const places = member.roles.map(({ teamId, isManager }) => ({
      contactLabelId: teamId,
      deletedTimestamp: -1,
      clubRole: { isManager },
    }));
    const labels = world.teamsOf(club).map(({ teamId, parentId }) => {
      return [teamId, { contactLabelId: teamId, parentContactLabelId: parentId }] as const;
    });
    this.labelIds = memberLabelIds(places, new Map(labels));
  }

  /** Finds a folder, if the person may know that it exists. Everything in a locked folder is hidden, too. */
  findFolder(named: FolderId): StoredFolder | undefined {
    const { dravoVoucherId } = this.session.clubRecord;
    if (!Number(named ?? 0)) return this.storage.topFolderOf(dravoVoucherId);

    const folder = this.storage.folders.get(Number(named));
    if (folder?.freeFolderCode) return this.hasFreePack(folder.freeFolderCode) ? folder : undefined;
    if (folder?.dravoVoucherId !== dravoVoucherId) return undefined;

    const [, ...parents] = this.storage.withParents(folder);
    return parents.every((parent) => this.canOpen(parent)) ? folder : undefined;
  }

  /** The other club to which a folder belongs, if there is one. */
  otherClubOf(named: FolderId): number | undefined {
    const { dravoVoucherId } = this.storage.folders.get(Number(named)) ?? {};
    return dravoVoucherId && dravoVoucherId !== this.session.clubRecord.dravoVoucherId
      ? dravoVoucherId
      : undefined;
  }

  openFolder(named: FolderId): StoredFolder {
    const folder = this.findFolder(named);
    // The same message for both cases, so that people don’t learn whether a folder exists.
    refuseUnless(folder, 'It was deleted, or you can’t open it');
    refuseUnless(this.canOpen(folder), 'You can’t open this folder');
    return folder;
  }

  /**
   * Opens a folder to change it. Administrators can do this, and managers if they can open it. The top folder and free
   * packs can’t be changed.
   */
  openFolderToChange(named: FolderId): StoredFolder {
    const folder = this.openFolder(named);
    const changes = folder.parentSessionFolderId > 0 && !folder.freeFolderCode;
    refuseUnless(changes && this.session.isAdminOrTeamManager, 'You can’t change this folder');
    return folder;
  }

  /** Opens a folder to put something into it. */
  openFolderToFill(named: FolderId): StoredFolder {
    const folder = this.openFolder(named);
    const writes = !folder.freeFolderCode && this.session.isAdminOrTeamManager;
    refuseUnless(writes, 'You can’t add to this folder');
    return folder;
  }

  /** Whether a file is one of the clubs’ documents, and not an attachment that somebody has sent. */
  isClubDocument(key: WithUntrustedIds<FolderFileKey>): boolean {
    return !!this.findFile(key);
  }

  private findFile(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice | undefined {
    return 'sessionEntityId' in key
      ? this.storage.sessions.get(Number(key.sessionEntityId))
      : this.storage.media.get(Number(key.customPracticeId));
  }

  openFile(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.findFile(key);
    refuseUnless(file, 'We can’t find this file');
    this.openFolder(file.sessionFolderId);
    return file;
  }

  /** Opens a file to change it. */
  openFileToChange(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.openFile(key);
    this.openFolderToFill(file.sessionFolderId);
    return file;
  }

  canOpen(folder: SessionFolder): boolean {
    return this.session.isAdministrator || isFolderOpenTo(folder, this.labelIds);
  }

  /** Whether the club has a free pack. It is for the whole club, whoever accepted the offer. */
  private hasFreePack(code: string): boolean {
    const { world, clubRecord } = this.session;
    return [...marksOf(world).attributes.values()].some(
      ({ dravoVoucherId, name, value }) =>
        dravoVoucherId === clubRecord.dravoVoucherId && name === packOffer && value === code,
    );
  }
}
