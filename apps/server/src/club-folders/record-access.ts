import { isFolderOpenTo, memberLabelIds } from '@common/folders';
import type { CustomPractice, FolderFileKey, SessionEntity, SessionFolder } from '@common/wire/club-folders';
import { refuseUnless, type Session, type UntrustedId, type WithUntrustedIds } from '../handlers';
import { marksOf, packOffer } from '../sign-up/marks';
import { type Folders, foldersOf, type KeptFolder } from './folders';

/** As a request names a folder, or as it is known here. 0 is the club's top folder. */
type Id = UntrustedId | number | undefined;

/** What one person may see and change of a club's documents: the only way from an id to a folder or a file. */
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
    // Whoever may not see a folder isn't told which of the two it is.
    refuseUnless(folder, 'It was deleted, or you can’t open it');
    refuseUnless(this.opens(folder), 'You can’t open this folder');
    return folder;
  }

  /** For administrators, and for managers where they may look. The top folder and packs stay as they are. */
  edit(named: Id): KeptFolder {
    const folder = this.open(named);
    const changes = folder.parentSessionFolderId > 0 && !folder.freeFolderCode;
    refuseUnless(changes && this.session.isAdminOrTeamManager, 'You can’t change this folder');
    return folder;
  }

  /** Where something may be put. */
  target(named: Id): KeptFolder {
    const folder = this.open(named);
    const writes = !folder.freeFolderCode && this.session.isAdminOrTeamManager;
    refuseUnless(writes, 'You can’t add to this folder');
    return folder;
  }

  /** Whether it is a document of a club at all, and not a file that somebody sent. */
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
    refuseUnless(file, 'There is no such file');
    this.open(file.sessionFolderId);
    return file;
  }

  /** One that is changed. */
  file(key: WithUntrustedIds<FolderFileKey>): SessionEntity | CustomPractice {
    const file = this.read(key);
    this.target(file.sessionFolderId);
    return file;
  }

  opens(folder: SessionFolder): boolean {
    return this.session.administrator || isFolderOpenTo(folder, this.labelIds);
  }

  /** A pack belongs to the whole club, whoever took up the offer. */
  private hasPack(code: string): boolean {
    const { world, clubRecord } = this.session;
    return [...marksOf(world).attributes.values()].some(
      ({ dravoVoucherId, name, value }) =>
        dravoVoucherId === clubRecord.dravoVoucherId && name === packOffer && value === code,
    );
  }
}
