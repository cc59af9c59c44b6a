import { isFolderOpenTo, memberLabelIds } from '@common/folders';
import type { CustomPractice, FolderFileKey, SessionEntity, SessionFolder } from '@common/wire/club-folders';
import { refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { marksOf, packOffer } from '../sign-up/marks';
import { type Folders, foldersOf, type KeptFolder } from './folders';

/** A folder’s id from a request or from the server. 0 is the club’s top folder. */
type Id = UntrustedId | number | undefined;

/** What the person may see and change of a club’s documents. This is the only way from an id to a folder or file. */
export class FolderDesk {
  readonly all: Folders;
  private readonly labelIds: Set<number>;

  constructor(private readonly session: Session) {
    const { world, club, member } = session;
    this.all = foldersOf(world);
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
  find(named: Id): KeptFolder | undefined {
    const { dravoVoucherId } = this.session.clubRecord;
    if (!Number(named ?? 0)) return this.all.top(dravoVoucherId);

    const folder = this.all.folders.get(Number(named));
    if (folder?.freeFolderCode) return this.hasPack(folder.freeFolderCode) ? folder : undefined;
    if (folder?.dravoVoucherId !== dravoVoucherId) return undefined;

    const [, ...parents] = this.all.around(folder);
    return parents.every((parent) => this.opens(parent)) ? folder : undefined;
  }

  /** The other club to which a folder belongs, if there is one. */
  elsewhere(named: Id): number | undefined {
    const { dravoVoucherId } = this.all.folders.get(Number(named)) ?? {};
    return dravoVoucherId && dravoVoucherId !== this.session.clubRecord.dravoVoucherId
      ? dravoVoucherId
      : undefined;
  }

  open(named: Id): KeptFolder {
    const folder = this.find(named);
    // The same message for both cases, so that people don’t learn whether a folder exists.
    refuseUnless(folder, 'It was deleted, or you can’t open it');
    refuseUnless(this.opens(folder), 'You can’t open this folder');
    return folder;
  }

  /**
   * Opens a folder to change it. Administrators can do this, and managers if they can open it. The top folder and free
   * packs can’t be changed.
   */
  edit(named: Id): KeptFolder {
    const folder = this.open(named);
    const changes = folder.parentSessionFolderId > 0 && !folder.freeFolderCode;
    refuseUnless(changes && this.session.isAdminOrTeamManager, 'You can’t change this folder');
    return folder;
  }

  /** Opens a folder to put something into it. */
  target(named: Id): KeptFolder {
    const folder = this.open(named);
    const writes = !folder.freeFolderCode && this.session.isAdminOrTeamManager;
    refuseUnless(writes, 'You can’t add to this folder');
    return folder;
  }

  /** Whether a file is one of the clubs’ documents, and not an attachment that somebody has sent. */
  has(key: WithUntrustedIds<FolderFileKey>): boolean {
    return !!this.record(key);
  }

  private record(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice | undefined {
    return 'sessionEntityId' in key
      ? this.all.sessions.get(Number(key.sessionEntityId))
      : this.all.media.get(Number(key.customPracticeId));
  }

  read(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.record(key);
    refuseUnless(file, 'We can’t find this file');
    this.open(file.sessionFolderId);
    return file;
  }

  /** Opens a file to change it. */
  file(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.read(key);
    this.target(file.sessionFolderId);
    return file;
  }

  opens(folder: SessionFolder): boolean {
    return this.session.administrator || isFolderOpenTo(folder, this.labelIds);
  }

  /** Whether the club has a free pack. It is for the whole club, whoever accepted the offer. */
  private hasPack(code: string): boolean {
    const { world, clubRecord } = this.session;
    return [...marksOf(world).attributes.values()].some(
      ({ dravoVoucherId, name, value }) =>
        dravoVoucherId === clubRecord.dravoVoucherId && name === packOffer && value === code,
    );
  }
}
