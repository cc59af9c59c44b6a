import { isFolderOpenTo, memberLabelIds } from '@common/folders';
import type { CustomPractice, FolderFileKey, SessionEntity, SessionFolder } from '@common/wire/club-folders';
import { refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { FREE_DRILLS_ATTRIBUTE, actionsAndAttributesOf } from '../sign-up/marks';
import { foldersOf, type Folders, type StoredFolder } from './folders';

/** A folder’s id from a request or from the server. 0 is the club’s top folder. */
type FolderId = UntrustedId | number | undefined;

/**
 * Opens the club’s folders and files, if the person may see or change them. Handlers use this class whenever a request
 * contains the id of a folder or file.
 */
export class FolderAccess {
  readonly storage: Folders;
  private readonly ownLabelIds: Set<number>;

  constructor(private readonly session: Session) {
    const { world, club, member } = session;
    this.storage = foldersOf(world);
    const roles = member.roles.map(({ teamId, isManager }) => ({
      contactLabelId: teamId,
      deletedTimestamp: -1,
      clubRole: { isManager },
    }));
    const labelsById = new Map(
      world
        .teamsOf(club)
        .map(({ teamId, parentId }) => [teamId, { contactLabelId: teamId, parentContactLabelId: parentId }]),
    );
    this.ownLabelIds = memberLabelIds(roles, labelsById);
  }

  /**
   * Finds a folder, if the signed-in person can open the folder that contains it. Nobody else may learn that the folder
   * exists.
   */
  findFolder(folderId: FolderId): StoredFolder | undefined {
    const { dravoVoucherId } = this.session.clubRecord;
    const isTopFolder = !Number(folderId ?? 0);
    if (isTopFolder) return this.storage.topFolderOf(dravoVoucherId);

    const folder = this.storage.folders.get(Number(folderId));
    if (folder?.freeFolderCode) return this.hasFreePack(folder.freeFolderCode) ? folder : undefined;
    if (folder?.dravoVoucherId !== dravoVoucherId) return undefined;

    const [, ...parents] = this.storage.withParents(folder);
    const isHidden = !parents.every((parent) => this.canOpen(parent));
    return isHidden ? undefined : folder;
  }

  /** If a folder belongs to another club, returns the id of that club. */
  otherClubOf(folderId: FolderId): number | undefined {
    const { dravoVoucherId } = this.storage.folders.get(Number(folderId)) ?? {};
    const isOwnClub = dravoVoucherId === this.session.clubRecord.dravoVoucherId;
    return dravoVoucherId && !isOwnClub ? dravoVoucherId : undefined;
  }

  openFolder(folderId: FolderId): StoredFolder {
    const folder = this.findFolder(folderId);
    // People mustn’t learn which hidden folders exist, so they get the same message as for a deleted folder.
    refuseUnless(folder, 'It was deleted, or you can’t open it');
    refuseUnless(this.canOpen(folder), 'You can’t open this folder');
    return folder;
  }

  /**
   * Returns a folder that is about to be changed. Administrators may change all folders, and managers those that they
   * can open. Nobody can change the top folder and free packs of drills.
   */
  openFolderToChange(folderId: FolderId): StoredFolder {
    const folder = this.openFolder(folderId);
    const isTopFolder = folder.parentSessionFolderId <= 0;
    const isChangeable = !isTopFolder && !folder.freeFolderCode;
    refuseUnless(isChangeable && this.session.isAdminOrTeamManager, 'You can’t change this folder');
    return folder;
  }

  /** Opens a folder to add a file or folder to it. */
  openFolderToFill(folderId: FolderId): StoredFolder {
    const folder = this.openFolder(folderId);
    const isFreePack = !!folder.freeFolderCode;
    refuseUnless(!isFreePack && this.session.isAdminOrTeamManager, 'You can’t add anything to this folder');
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

  openFileToChange(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.openFile(key);
    this.openFolderToFill(file.sessionFolderId);
    return file;
  }

  canOpen(folder: SessionFolder): boolean {
    return this.session.isAdministrator || isFolderOpenTo(folder, this.ownLabelIds);
  }

  /** Whether the club has this free pack of drills. If one member accepts the offer, the whole club gets the pack. */
  private hasFreePack(code: string): boolean {
    const { world, clubRecord } = this.session;
    const attributes = [...actionsAndAttributesOf(world).attributes.values()];
    return attributes.some(({ dravoVoucherId, name, value }) => {
      const isOfClub = dravoVoucherId === clubRecord.dravoVoucherId;
      return isOfClub && name === FREE_DRILLS_ATTRIBUTE && value === code;
    });
  }
}
