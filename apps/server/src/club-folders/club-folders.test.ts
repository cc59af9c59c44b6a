/*
 * Tests who can see and change a club’s folders, by sending requests as named members and checking
 * the answers or refusals. Each test starts with setUp, which creates a new World and finds demo
 * folders by their names, so the tests depend on the outlines in demo.ts. The expected messages
 * matter, because they show which check refused a request. The test of document addresses also
 * uses storageOf and foldersOf directly, since it needs uploads of its own.
 */
import type { FolderContents } from '@common/wire/club-folders';
import { expect, it } from 'vitest';
import { storageOf } from '../shared/storage';
import { requestSender } from '../testing/asking';
import { World } from '../world';
import { type Folders, foldersOf } from './folders';

const administrator = 'Gwenllian Prys-Abercrombie';
const coach = 'Oluwaseun Adébáyò-Fairweather';
const player = 'Wren Ito';

async function setUp() {
  const world = new World();
  const ask = requestSender(world);
  const look = async (sessionFolderId: number) =>
    (await ask(administrator, 'getFolder', { sessionFolderId })).docs;
  // An unknown name gives -1 and not 0. Id 0 would open the club’s top folder, while -1 is refused
  // as a folder that doesn’t exist.
  const idOf = (name: string, { folders }: FolderContents) =>
    folders.find(({ folderName }) => folderName === name)?.sessionFolderId ?? -1;
  const top = await look(0);
  const committee = idOf('Committee', top);
  const minutes = idOf('Minutes', await look(committee));
  return { world, ask, look, idOf, top, committee, minutes };
}

it('gives no content of a locked folder to members without access, by any method', async () => {
  const { ask, look, top, committee, minutes, idOf } = await setUp();
  const [secret] = (await look(minutes)).sessions;
  const { sessionEntityId = 0 } = secret ?? {};
  const policies = idOf('Policies', top);

  // Members may know that the folder exists, but not what it contains.
  const found = await ask(player, 'findFolder', { sessionFolderId: committee });
  expect(found.folder).toMatchObject({ folderName: 'Committee' });
  // Minutes is inside the locked Committee folder, so its mere existence is hidden: the answer is
  // as empty as for a deleted folder.
  expect(await ask(player, 'findFolder', { sessionFolderId: minutes })).toEqual({});

  for (const name of [player, coach]) {
    for (const sessionFolderId of [committee, minutes]) {
      // Committee is refused with “You can’t open this folder”, and Minutes with “It was deleted,
      // or you can’t open it”. Both contain the expected words.
      await expect(ask(name, 'getFolder', { sessionFolderId })).rejects.toThrow('can’t open');
      await expect(ask(name, 'updateFolder', { sessionFolderId, contactLabelIds: [] })).rejects.toThrow();
      await expect(ask(name, 'deleteFolder', { sessionFolderId })).rejects.toThrow('can’t open');
      const inside = { parentSessionFolderId: sessionFolderId, folderName: 'Mine' };
      await expect(ask(name, 'addFolder', inside)).rejects.toThrow('can’t open');
    }
    // Both people can open Policies, the target. So the refusal has to come from the locked folder
    // in which the file is now.
    const taken = { sessionEntityId, sessionFolderId: policies };
    await expect(ask(name, 'moveFolderFile', taken)).rejects.toThrow('can’t open');
    await expect(ask(name, 'deleteFolderFile', { sessionEntityId })).rejects.toThrow('can’t open');
  }
  // Minutes has no teams of its own. This member gets in through a team of Committee, and sees the
  // two files of the demo outline.
  const member = await ask('Bo Li', 'getFolder', { sessionFolderId: minutes });
  expect(member.docs.sessions).toHaveLength(2);
});

it('lets only administrators and managers change folders, and only folders that they can open', async () => {
  const { ask, look, top, idOf, committee } = await setUp();
  const sessionFolderId = idOf('Under 12 Otters', top);
  await expect(ask('Sami Haddad', 'getFolder', { sessionFolderId })).resolves.toBeTruthy();
  // Cleaning the name should remove just the space at the end. The dots, slash, tags and emoji are
  // kept as text.
  const name = { sessionFolderId, folderName: '../ <b>Otters</b> 🦦 ' };
  await expect(ask('Sami Haddad', 'updateFolder', name)).rejects.toThrow('can’t change');
  await expect(ask(coach, 'updateFolder', name)).resolves.toMatchObject({
    folder: { folderName: '../ <b>Otters</b> 🦦' },
  });
  const toCommittee = (await look(0)).folders.find((folder) => folder.sessionFolderId === committee);
  // The coach isn’t in these teams, and could no longer open the folder after this change.
  // Administrators would pass this check.
  const lockedOut = { sessionFolderId, contactLabelIds: toCommittee?.contactLabelIds };
  await expect(ask(coach, 'updateFolder', lockedOut)).rejects.toThrow('couldn’t open');

  const coaching = idOf('Coaching', top);
  const plans = idOf('Session plans', await look(coaching));
  const intoItself = { sessionFolderId: coaching, parentSessionFolderId: plans };
  await expect(ask(administrator, 'updateFolder', intoItself)).rejects.toThrow('inside itself');
  // Session plans contains only folders, so the answer lists these. Coaching also contains files,
  // and these are reported first.
  expect(await ask(administrator, 'deleteFolder', { sessionFolderId: plans })).toHaveProperty('subFolderIds');
  expect(await ask(administrator, 'deleteFolder', { sessionFolderId: coaching })).toHaveProperty(
    'sessionEntityId',
  );
  const old = { sessionFolderId: idOf('Old forms', top) };
  expect(await ask(administrator, 'deleteFolder', old)).toEqual({ success: true });
  expect(await ask(administrator, 'findFolder', old)).toEqual({});
});

it('closes the old address of a document as soon as its folder is locked, or it is moved into a locked one', async () => {
  const { world, ask, look, top, committee, idOf } = await setUp();
  const addressOf = async (sessionFolderId: number, title: string) =>
    (await look(sessionFolderId)).sessions.find((document) => document.title === title)?.pdfUrl ?? '';
  const upload = (sessionFolderId: number, title: string) => {
    const path = `standardclubs/1/attachments/${crypto.randomUUID()}/${title}.pdf`;
    storageOf(world).save(path, 'application/pdf', Buffer.from(title));
    const fields = { sessionFolderId, title, madeDate: '', created: '', authorId: 1006, pdfUrl: path };
    return foldersOf(world).addSession(fields as Parameters<Folders['addSession']>[0]);
  };
  const policies = idOf('Policies', top);
  upload(policies, 'Complaint');
  const { sessionEntityId } = upload(idOf('Match day', top), 'Letter');
  const addresses = [
    await addressOf(policies, 'Complaint'),
    await addressOf(idOf('Match day', top), 'Letter'),
  ];

  // A new name locks nobody out, so links that people have saved must go on working.
  await ask(administrator, 'updateFolder', { sessionFolderId: policies, folderName: 'Rules' });
  expect(await addressOf(policies, 'Complaint')).toBe(addresses[0]);

  const { contactLabelIds } = top.folders.find((folder) => folder.sessionFolderId === committee) ?? {};
  // Policies gets the teams of Committee, and the letter moves from an open folder into Committee.
  // Both changes shut some people out, so both files need new addresses.
  await ask(administrator, 'updateFolder', { sessionFolderId: policies, contactLabelIds });
  await ask(administrator, 'moveFolderFile', { sessionEntityId, sessionFolderId: committee });
  const newAddresses = [await addressOf(policies, 'Complaint'), await addressOf(committee, 'Letter')];
  expect(addresses.map((address) => !!storageOf(world).find(address))).toEqual([false, false]);
  expect(newAddresses.map((address) => !!storageOf(world).find(address))).toEqual([true, true]);

  // Nobody loses access if another team can open the folder, too, so all links still work.
  const { teamId = 0 } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Women’s 2nds') ?? {};
  // The old teams are all still in this list. With teams [4] before and [9, 4] now, nobody is shut
  // out.
  const moreTeams = [teamId, ...(contactLabelIds ?? [])];
  await ask(administrator, 'updateFolder', { sessionFolderId: policies, contactLabelIds: moreTeams });
  expect(await addressOf(policies, 'Complaint')).toBe(newAddresses[0]);
});

it('keeps a folder locked if the only team with access was deleted', async () => {
  const { ask, committee } = await setUp();
  const folder = { sessionFolderId: committee };
  const { contactLabelIds = [] } = (await ask(administrator, 'findFolder', folder)).folder ?? {};
  for (const contactLabelId of contactLabelIds) {
    await ask(administrator, 'deleteContactLabel', { contactLabelId });
  }
  // The ids of the deleted teams are sent again, as a form would do when only the name is changed.
  // They must be accepted and kept, since an empty list would open the folder to everybody.
  const named = { ...folder, folderName: 'Old committee', contactLabelIds };
  const saved = await ask(administrator, 'updateFolder', named);
  expect(saved.folder).toMatchObject({ folderName: 'Old committee', contactLabelIds });
  await expect(ask(player, 'getFolder', folder)).rejects.toThrow('can’t open');
});

it('keeps a folder locked if a colleague locked it while its access was being edited', async () => {
  const { ask, top, committee } = await setUp();
  const locked = top.folders.find((folder) => folder.sessionFolderId === committee)!;
  // Pretends that the form was opened before the folder was locked: it showed no teams, although
  // the folder has some by now.
  const before = { contactLabelIds: [] };
  const save = async (contactLabelIds: number[]) =>
    (await ask(administrator, 'updateFolder', { sessionFolderId: committee, contactLabelIds, before }))
      .folder;
  // Nothing was changed in the form (no teams before and after), so the colleague’s lock wins.
  expect((await save([])).contactLabelIds).toEqual(locked.contactLabelIds);
  const [other = 0] = top.folders.flatMap(({ contactLabelIds }) =>
    contactLabelIds.filter((id) => !locked.contactLabelIds.includes(id)),
  );
  expect(new Set((await save([other])).contactLabelIds)).toEqual(new Set([...locked.contactLabelIds, other]));
});

it('returns only the club’s number for a folder of another club', async () => {
  const { ask, committee } = await setUp();
  const asked = { sessionFolderId: committee };
  // The coach asks as a member of another club. The answer contains the number of the club that
  // owns the folder, but not its name or teams.
  expect(await ask(coach, 'findFolder', asked, { club: 'brannocs' })).toEqual({ expectedDravoVoucherId: 1 });
  await expect(ask(coach, 'getFolder', asked, { club: 'brannocs' })).rejects.toThrow('can’t open');
});

it('opens a pack of drills to the members of a club that has the offer', async () => {
  const { ask, world } = await setUp();
  const pack = { sessionFolderId: 13996909 };
  await expect(ask(administrator, 'getFolder', pack)).rejects.toThrow('can’t open');
  const { userAccountId } = world.personNamed(administrator);
  const offer = { attributeId: -1, created: -1, edited: -1, name: 'freeFolderAccess', value: 'rugbyPack' };
  await ask(administrator, 'setAttribute', { attribute: { ...offer, userAccountId, dravoVoucherId: 1 } });
  // Just the administrator has accepted the offer, but it counts for the club, so the coach gets
  // the pack too.
  for (const name of [administrator, coach]) {
    expect((await ask(name, 'getFolder', pack)).docs.sessions).toHaveLength(15);
    const { attributes } = await ask(name, 'getUserActions', {});
    expect(attributes).toContainEqual(expect.objectContaining({ name: offer.name, value: offer.value }));
  }
  await expect(ask(coach, 'getFolder', pack, { club: 'brannocs' })).rejects.toThrow('can’t open');
  await expect(ask(administrator, 'updateFolder', { ...pack, folderName: 'Mine' })).rejects.toThrow();
});
