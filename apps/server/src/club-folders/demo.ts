/*
 * Fills a store of folders with demo documents. seedFolders turns the indented outline of each
 * club into records: a DemoFolderBuilder reads it line by line, keeps track of the folder that is
 * open at each level, and adds subfolders or files to it. The records go into the Folders object,
 * and the contents of the files into the storage of the world. foldersOf calls seedFolders before
 * it returns its new store, so this code has to use the Folders that it is given and can’t call
 * foldersOf itself.
 */
import { randomUUID } from 'node:crypto';
import { drawChatPhoto } from '../chats/photos';
import { createPdf } from '../demo/pdf';
import { daysFromToday, Dice } from '../demo/tools';
import { FileResponse } from '../handlers';
import { type FilmName, storeFilm } from '../shared/demo-media';
import { storageOf } from '../shared/storage';
import type { World } from '../world';
import type { Folders, StoredFolder } from './folders';
import { documentParagraphs } from './texts';

/**
 * The documents of the demo clubs, as indented lists of folders and files. A folder with teams in brackets is only for
 * these teams. The word after "=" names the drawing or video that a file shows.
 */
const documents: Record<string, string> = {
  saltmarsh: `
    Policies
      Safeguarding policy.pdf
      Code of conduct.pdf
      Code of conduct for players, parents, coaches and everybody else who stands on the touchline.pdf
      Complaints and how we deal with them.pdf
      Data protection.pdf
      Equality and inclusion.pdf
    Coaching
      Session plans
        Under 12s
          Autumn
            Week 1 – First touch.pdf
            Week 2 – Passing in triangles.pdf
            Week 3 – Playing out from the back.pdf
            The drill on the board.jpg = pitch
            How it looks in a match.mp4 = match
          Winter
            Week 1 – Keeping warm.pdf
        Seniors
          Pre-season fitness.pdf
      Warm-up in twelve minutes.pdf
      Goalkeeping basics.pdf
    Match day
      Emergency action plan.pdf
      First aid at the pitch.pdf
      Referee’s welcome.pdf
      The top pitch.jpg = pitch
    🏆 Trophies & photos
      Champions of 1987.jpg = trophy
      The cup comes home.mp4 = cup
      Summer barbecue.jpg = barbecue
      Lost boots.jpg = boots
      Lost sock, size 3.jpg = sock
    Committee [Committee]
      Minutes
        Minutes of the last meeting.pdf
        Minutes of the annual meeting.pdf
      Budget.pdf
    Under 12 Otters [Under 12 Otters]
      Tournament day.pdf
      Kit list.pdf
      Our first win.jpg = trophy
    Seniors [Seniors]
      Tour
        Tour itinerary.pdf
      Fines and who to pay.pdf
    Tour committee [Tour committee, Social committee]
      Ferry quotes.pdf
    Old forms
    Welcome to the club.pdf
    How to find us.pdf
    Winter pitch rota.pdf`,
  tern: `
    Netball
      Umpiring rota.pdf
      Court times.pdf
    Basketball
      The court on Tuesdays.jpg = court
    Constitution.pdf`,
  brannocs: `
    Letters home
      Sports day.pdf
      Kit list.pdf
    Staff [Year 7 Football]
      Emergency action plan.pdf`,
};

/** Folders with drills, which clubs can get for free. The app knows the ids of these folders. */
const freePacks = [
  { sessionFolderId: 13981681, freeFolderCode: 'cricketPack', folderName: 'FREE Cricket Drills', count: 13 },
  { sessionFolderId: 13996909, freeFolderCode: 'rugbyPack', folderName: 'FREE Rugby Drills', count: 15 },
];

/** The folder that contains all free packs of drills. It belongs to Brivel, and no club can open it. */
const BRIVELS_FOLDER_ID = 13_000_000;

/** Creates the folders and files of all demo clubs. */
export function seedFolders(world: World, folders: Folders): void {
  for (const [club, outline] of Object.entries(documents)) {
    new DemoFolderBuilder(world, folders, club).addOutline(outline);
  }
  addFreePacks(world, folders);
  if (world.size === 'big') {
    addBigArchive(world, folders);
  }
}

function addFreePacks(world: World, folders: Folders): void {
  // The count is only for the loop below and isn’t stored. The rest contains a fixed
  // sessionFolderId, which addFolder uses instead of the next free id.
  for (const { count, ...pack } of freePacks) {
    // Club 0 means that no club owns the folder, and the parent’s id keeps topFolderOf from taking
    // a pack for a top folder.
    const folder = folders.addFolder({
      ...pack,
      dravoVoucherId: 0,
      parentSessionFolderId: BRIVELS_FOLDER_ID,
    });
    const builder = new DemoFolderBuilder(world, folders, '');
    for (let drill = 1; drill <= count; drill++) {
      builder.addFile(folder, `Drill ${drill}.pdf`);
    }
  }
}

/** Adds a folder with hundreds of files, to try how fast the app shows them. */
function addBigArchive(world: World, folders: Folders): void {
  const builder = new DemoFolderBuilder(world, folders, 'saltmarsh');
  const [archive] = builder.addOutline('Archive') as [StoredFolder];
  for (let number = 1; number <= FILES_IN_BIG_ARCHIVE; number++) {
    const isPhoto = number % 5 === 0;
    builder.addFile(archive, isPhoto ? `Photo ${number}.jpg = boots` : `Team sheet ${number}.pdf`);
  }
}

const FILES_IN_BIG_ARCHIVE = 500;

/** Creates the documents of one club. */
class DemoFolderBuilder {
  private readonly dice = new Dice(7);
  private readonly dravoVoucherId: number;
  private readonly authors: number[];

  constructor(
    private readonly world: World,
    private readonly folders: Folders,
    private readonly club: string,
  ) {
    this.dravoVoucherId = world.clubs.get(club)?.dravoVoucherId ?? 0;
    // Administrators and team managers are the people who may add files in the app, so they are
    // the possible authors.
    this.authors = world
      .members(club)
      .filter(({ isAdministrator, roles }) => isAdministrator || roles.some(({ isManager }) => isManager))
      .map(({ userAccountId }) => userAccountId);
  }

  /** Creates the folders and files of an outline. Returns the last folder at each level of indentation. */
  addOutline(outline: string): StoredFolder[] {
    // The outlines of the clubs start with a line break. An empty line would have the indentation
    // -1 and spoil the margin.
    const lines = outline.split('\n').filter((line) => line.trim());
    const indentationOf = (line: string) => line.search(/\S/);
    const margin = Math.min(...lines.map(indentationOf));
    // The folder that is being filled at each level of indentation, beginning with the club’s top folder.
    let openFolders = [this.folders.topFolderOf(this.dravoVoucherId)];
    for (const line of lines) {
      // Two spaces are one level. With a margin of 4, a line with 8 spaces has depth 2 and belongs
      // in the folder at index 2, as index 0 is the top folder.
      const depth = (indentationOf(line) - margin) / 2;
      const parent = openFolders[depth] as StoredFolder;
      // A drawing can follow the file name, as in “The top pitch.jpg = pitch”, so the ending
      // needn’t be at the end of the line.
      const isFile = /\.(pdf|jpg|mp4)\b/.test(line);
      if (isFile) {
        this.addFile(parent, line.trim());
      } else {
        const folder = this.addFolder(parent, line.trim());
        // Closes the folders at this level and below it. When Winter (depth 3) follows Autumn, the
        // top folder, Coaching, Session plans and Under 12s stay open, and Winter replaces Autumn.
        openFolders = [...openFolders.slice(0, depth + 1), folder];
      }
    }
    return openFolders.slice(1);
  }

  addFile(folder: StoredFolder, line: string): void {
    // “Lost boots.jpg = boots” gives the title “Lost boots” and the drawing “boots”. For a PDF,
    // there is no drawing name.
    const [name = '', drawingName] = line.split(' = ');
    const title = name.replace(/\.\w+$/, '');
    const day = new Date(daysFromToday(-this.dice.between(3, 700))).toLocaleDateString('en-GB');
    const details = {
      sessionFolderId: folder.sessionFolderId,
      title,
      madeDate: day,
      created: day,
      authorId: this.dice.pick(this.authors) ?? 0,
    };
    const directory = `clubs/${this.dravoVoucherId}/documents/${randomUUID()}`;
    const storage = storageOf(this.world);
    const mediaDetails = { ...details, imageSource: `storage/${directory}/thumbnails/b.png` };
    // Films have a drawing name too, so they must be checked before the drawings. Otherwise, they
    // would be saved as pictures.
    if (name.endsWith('.mp4')) {
      const path = storeFilm(this.world, directory, drawingName as FilmName);
      this.folders.addMedia({ ...mediaDetails, mimeType: 'video/mp4', externalFilePath: path });
    } else if (drawingName) {
      const path = `${directory}/originals/original.svg`;
      storage.save(path, 'image/svg+xml', drawChatPhoto(drawingName) ?? '');
      this.folders.addMedia({ ...mediaDetails, mimeType: 'image/svg+xml', externalFilePath: path });
    } else {
      const path = `${directory}/document.pdf`;
      const { title: clubName = 'Brivel' } = this.world.clubs.get(this.club) ?? {};
      // Hands over a function and not a finished PDF, so hundreds of documents needn’t be created
      // while the store is being filled.
      storage.saveWhenNeeded(
        path,
        () => new FileResponse('application/pdf', createPdf(title, documentParagraphs(title, clubName))),
      );
      this.folders.addSession({ ...details, externalFilePath: path, resourceLocation: path, pdfUrl: path });
    }
  }

  private addFolder(parent: StoredFolder, line: string): StoredFolder {
    // “Tour committee [Tour committee, Social committee]” gives the folder name before the bracket
    // and two team names. Without brackets, the whole line is the name.
    const [, folderName = line, teamNames = ''] = /^(.*?)(?: \[(.*)\])?$/.exec(line) ?? [];
    const teams = this.world.teamsOf(this.club);
    // A name that matches no team of the club is left out. A folder without any team is open to
    // the whole club, so the names have to be spelled exactly like the teams.
    const contactLabelIds = teamNames
      .split(', ')
      .flatMap((name) => teams.find((team) => team.name === name)?.teamId ?? []);
    return this.folders.addFolder({
      dravoVoucherId: this.dravoVoucherId,
      parentSessionFolderId: parent.sessionFolderId,
      folderName,
      contactLabelIds,
      authorId: this.dice.pick(this.authors) ?? 0,
    });
  }
}
