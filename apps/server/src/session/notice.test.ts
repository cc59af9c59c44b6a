import { expect, it, vi } from 'vitest';
import { directoryOf } from '../contacts/state';
import { requestSender } from '../testing/asking';
import { World } from '../world';

it('lets a section’s manager change the club’s notice, but nothing else', async () => {
  const world = new World();
  const ask = requestSender(world);
  const { userAccountId } = world.personNamed('Benedict Diallo');
  const { teamId } = world.teamsOf('saltmarsh').find(({ name }) => name === 'Seniors')!;
  const alertTicker = { text: 'Pitch closed', inApp: true, onWeb: false, expiry: Date.now() + 1000 };
  const lottery = world.clubs.get('saltmarsh')!.partnerData?.brivelLottery;
  const putUp = (more = {}) =>
    ask('Benedict Diallo', 'updateClub', {
      dravoVoucher: { partnerData: { alertTicker, brivelLottery: undefined }, ...more },
    });
  await expect(putUp()).rejects.toThrow('Your role');
  world.assignToTeam(world.membership('saltmarsh', userAccountId)!, teamId, 'Manager');
  const push = vi.spyOn(world, 'sendPush');
  await putUp();
  // Open apps remove the notice after it has ended.
  expect(push.mock.calls.map(([{ method, userIds }]) => [method, userIds])).toEqual([
    ['clubChanged', undefined],
  ]);
  expect(world.clubs.get('saltmarsh')!.partnerData).toMatchObject({ alertTicker, brivelLottery: lottery });
  await expect(putUp({ title: 'Mine' })).rejects.toThrow('Your role');
});

it('lets an administrator without club settings change the club’s adverts, but nothing else', async () => {
  const world = new World();
  const ask = requestSender(world);
  const member = world.membership('saltmarsh', world.personNamed('Bo Li').userAccountId)!;
  const clubAccesses = { access: { noClubAdmin: true } };
  member.isAdministrator = true;
  directoryOf(world).addresses.set(member.addressId, { clubAccesses });
  const before = world.clubs.get('saltmarsh')!.partnerData!;
  const clubAdverts = [{ id: 5, cta: 'Apply', caption: 'Bar staff', targetUrl: '', live: true, expiry: -1 }];
  const dravoVoucher = { partnerData: { ...before, clubAdverts } };
  await ask('Bo Li', 'updateClub', { dravoVoucher, before: { partnerData: before } });
  expect(world.clubs.get('saltmarsh')!.partnerData).toEqual({ ...before, clubAdverts });
});

it('lets a treasurer change the club’s fundraising, and ignores other fields that the app sends', async () => {
  const world = new World();
  const ask = requestSender(world);
  const member = world.membership('saltmarsh', world.personNamed('Bo Li').userAccountId)!;
  const { partnerData } = world.clubs.get('saltmarsh')!;
  const ended = { ...partnerData, brivelKindred: { ...partnerData!.brivelKindred!, live: false } };
  const end = () =>
    ask('Bo Li', 'updateClub', { dravoVoucher: { partnerData: { ...ended, clubAdverts: [] } } });
  await expect(end()).rejects.toThrow('Your role');
  const clubAccesses = { access: { isTreasurer: true, noClubAdmin: true, noTeamAdmin: true } };
  member.isAdministrator = true;
  directoryOf(world).addresses.set(member.addressId, { clubAccesses });
  await end();
  expect(world.clubs.get('saltmarsh')!.partnerData).toEqual(ended);
  // A real change to another field is refused.
  const dravoVoucher = { partnerData: { ...ended, clubAdverts: [] } };
  await expect(ask('Bo Li', 'updateClub', { dravoVoucher, before: { partnerData: ended } })).rejects.toThrow(
    'Your role',
  );
});
