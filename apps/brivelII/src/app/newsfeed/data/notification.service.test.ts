/*
 * Runs the notification service against a server world that lives in the same process, so a test
 * can change server data directly and watch the device react. Each service test signs in a device,
 * opens a club, and then moves a fake clock forward to let polls, pushes and delayed replies
 * happen. The service's rows and counts are then compared with the server's own list or with the
 * requests that the device sent. Signing in again with the same world and store stands for a
 * restart of the app. The last test needs none of this and calls the list functions directly.
 */
import { TestBed } from '@angular/core/testing';
import {
  buildFakeNotification,
  isUnread,
  mergeNotifications,
  removeOldNotifications,
  WAITING_ROOM_ID,
} from '@app/home/data/notification-list';
import { ClubService } from '@app/session/data/club.service';
import { ModalService } from '@app/shared/modal.service';
import { HOUR_MS } from '@common/time';
import type { Notification } from '@common/wire/newsfeed';
import { beforeEach, expect, it, vi } from 'vitest';
import { notificationsOf } from '../../../../../server/src/newsfeed/notifications';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { NotificationService } from './notification.service';

// The fake clock also replaces Date.now(), which the service uses for its two-second request
// limit, so advancing time moves both the timers and that limit.
beforeEach(() => vi.useFakeTimers());

type Device = Awaited<ReturnType<typeof signIn>>;

/**
 * Subscribes before entering the club, so that no update is missed, then gives the first sync nine
 * seconds. It returns functions instead of values because later updates replace both variables.
 */
async function open(device: Device, club = 'saltmarsh') {
  const service = TestBed.inject(NotificationService);
  let rows: Notification[] = [];
  let unread = 0;
  // Passing false asks for the notifications of all clubs, which is why the row counts below can
  // be compared with the server's complete list.
  service.watchNotifications(false).subscribe((all) => (rows = all ?? []));
  service.currentClubUnread.subscribe((count) => (unread = count));
  device.enter(club);
  await vi.advanceTimersByTimeAsync(9000);
  return { service, rows: () => rows, unread: () => unread };
}

const clubCount = (code: string) =>
  TestBed.inject(ClubService)
    .getClubs()
    .find(({ club }) => club === code)?.unreadNotificationCount;

it('counts the unread notifications of each club, and updates the count when they are read on any device', async () => {
  const device = await signIn('Noor Haddad');
  const { service, rows, unread } = await open(device);
  const before = unread();
  // Two notifications are marked as read below, so more than two are needed for some to stay
  // unread.
  expect(before).toBeGreaterThan(2);
  expect(clubCount('saltmarsh')).toBe(before);
  expect(clubCount('tern')).toBeGreaterThan(0);

  const [here, elsewhere] = rows().filter(({ dravoVoucher }) => dravoVoucher?.club === 'saltmarsh');
  const { interactionNotificationId } = here!;
  // Another device marks the first notification as read a moment earlier.
  const interactionNotificationIds = [interactionNotificationId];
  // The push names another club than the open one. It still has to count, because the service
  // listens to this push for every club.
  device.world.push('setViewedNotifications', 'tern', { interactionNotificationIds }, [device.userAccountId]);
  await vi.advanceTimersByTimeAsync(100);
  expect(unread()).toBe(before - 1);
  await service.recordViewed([interactionNotificationId]);
  // Reading the same notification a second time must not lower the count again.
  expect(unread()).toBe(before - 1);
  const own = notificationsOf(device.world).visibleFor(device.userAccountId);
  const onServer = (row?: Notification) =>
    own.find(({ interactionNotificationId: id }) => id === row?.interactionNotificationId)!;
  expect(onServer(here).viewedMillis).toBeTruthy();

  // Changes the server without a push. The device can notice this only at its next poll, when the
  // id is missing from the unread list and is therefore marked as read.
  onServer(elsewhere).viewedMillis = '1';
  await vi.advanceTimersByTimeAsync(120_000);
  expect(unread()).toBe(before - 2);
  expect(rows()).toHaveLength(own.length);

  device.trouble('setViewedNotifications', { refuse: 'Not today' });
  await service.recordViewed(
    rows()
      .filter(isUnread)
      .map(({ interactionNotificationId: id }) => id),
  );
  expect(unread()).toBe(before - 2);

  const { world, store } = device;
  await service.deleteNot(elsewhere!);
  // Restarts the app with the same data. The deleted row was already read, so the list gets
  // shorter while the unread count stays the same.
  const again = await open(await signIn('Noor Haddad', { world, store }));
  expect(again.rows()).toHaveLength(own.length - 1);
  expect(again.unread()).toBe(before - 2);
  // Another device deletes the next notification.
  const [next] = again.rows();
  // The device can learn about this from a push or from the ids taken back in the next reply.
  // Waiting a full polling interval covers both.
  notificationsOf(world).remove(device.userAccountId, next!.interactionNotificationId as never);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(again.rows()).toHaveLength(own.length - 2);
});

it('loads the notifications once a club is open, even if its members cannot be loaded', async () => {
  const device = await signIn('Noor Haddad');
  // Registers several refusals, so that repeated attempts to load the members fail too.
  for (let time = 0; time < 9; time++) {
    device.trouble('syncAddressBook', { refuse: 'Not today' });
  }
  const service = TestBed.inject(NotificationService);
  let rows: Notification[] | undefined;
  service.watchNotifications().subscribe((all) => (rows = all));
  // A link can open the list of notifications before the club is known.
  void service.wsNotifications();
  // The request above waits until a club is known, so it can't be awaited before this line.
  device.enter('saltmarsh');
  // Three seconds is far less than the polling interval, so a later regular poll can't hide a
  // failed first load.
  await vi.advanceTimersByTimeAsync(3000);
  expect(rows?.length).toBeGreaterThan(0);
});

it('does not bring back a notification that was deleted while the list was loading', async () => {
  const device = await signIn('Noor Haddad');
  const { service, rows } = await open(device);
  // It has to be an unread one, because the delayed reply lists unread notifications.
  const deleted = rows().find(isUnread)!;
  device.trouble('unviewedNotifications', { delay: 3000 });
  const syncing = service.wsNotifications();
  // Lets the request leave before the deletion. Its reply is still about 2.9 seconds away.
  await vi.advanceTimersByTimeAsync(100);
  await service.deleteNot(deleted);
  // The server had put the list together before the deletion.
  notificationsOf(device.world).visibleFor(device.userAccountId).push(deleted);
  await vi.advanceTimersByTimeAsync(5000);
  await syncing;
  // One request comes from opening the club and one is the delayed one. Without the second, the
  // test would pass without testing the overlap.
  expect(device.asked('unviewedNotifications')).toHaveLength(2);
  expect(rows().length).toBeGreaterThan(0);
  expect(rows()).not.toContainEqual(
    expect.objectContaining({ interactionNotificationId: deleted.interactionNotificationId }),
  );
});

it('tells administrators about the waiting room, again when somebody new joins it, and no longer when it is empty', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const { service, rows } = await open(device);
  const item = () => rows().find(({ interactionNotificationId: id }) => id === WAITING_ROOM_ID);
  expect(item()?.interactionUsers).toHaveLength(3);
  await service.recordViewed([WAITING_ROOM_ID]);
  // The device creates this notification itself, so reading it must not send its id to the server.
  expect(device.asked('setViewedNotifications')).toEqual([]);
  await vi.advanceTimersByTimeAsync(15_000);
  await service.waitingRoomCheck();
  expect(isUnread(item()!)).toBe(false);

  const { world } = device;
  const joins = world.joinClub('saltmarsh', world.personNamed('Tomasz Quill').userAccountId);
  joins.waiting = { since: Date.now(), teamId: world.teamsOf('saltmarsh')[2]!.teamId, message: '' };
  joins.roles = [];
  world.assignToTeam(joins, joins.waiting.teamId, 'Player');
  // The count goes from three to four, so the service removes the read notification and adds a
  // new, unread one.
  await service.waitingRoomCheck();
  expect(item()?.interactionUsers).toHaveLength(4);
  expect(isUnread(item()!)).toBe(true);

  // After a failed request the service can't tell who is waiting, so it has to leave the existing
  // notification alone.
  device.trouble('waitingUsers', { refuse: 'Not today' });
  await service.waitingRoomCheck();
  expect(item()?.interactionUsers).toHaveLength(4);

  for (const member of world.members('saltmarsh')) {
    delete member.waiting;
  }
  await service.waitingRoomCheck();
  expect(item()).toBeUndefined();
});

it('shows a deleted waiting room notification again only when somebody new is waiting', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const { service, rows } = await open(device);
  const item = () => rows().find(({ interactionNotificationId: id }) => id === WAITING_ROOM_ID);
  const { length } = rows();
  await service.deleteNot(item()!);
  await service.waitingRoomCheck();
  // The service keeps a copy of the deleted notification to remember its members. That copy must
  // not show up as a row.
  expect(rows()).toHaveLength(length - 1);

  // The number of waiting members stays the same, but one of them is new.
  const { world } = device;
  const [first] = world.members('saltmarsh').filter(({ waiting }) => waiting);
  const joins = world.joinClub('saltmarsh', world.personNamed('Tomasz Quill').userAccountId);
  joins.waiting = first!.waiting;
  joins.roles = first!.roles;
  // One person leaves as another joins, so the count stays at three. Only comparing the member ids
  // reveals the newcomer.
  delete first!.waiting;
  await service.waitingRoomCheck();
  expect(item()?.interactionUsers).toHaveLength(3);
  expect(isUnread(item()!)).toBe(true);
});

it('reports the waiting room of a club, even if the person has read about as many people in another club', async () => {
  const world = new World({ alwaysThursday: true });
  const { userAccountId: me } = world.personNamed('Gwenllian Prys-Abercrombie');
  world.joinClub('tern', me, { isAdministrator: true });
  const others = world.members('tern').filter(({ userAccountId }) => userAccountId !== me);
  const teamId = world.teamsOf('tern')[0]!.teamId;
  for (const member of others) {
    delete member.waiting;
  }
  // Exactly three people wait here, as in the first club. The equal count means that the service
  // has to notice the different club to replace the read notification.
  for (const member of others.slice(0, 3)) {
    member.waiting = { since: Date.now(), teamId, message: '' };
  }

  const device = await signIn('Gwenllian Prys-Abercrombie', { world });
  const { service, rows } = await open(device);
  const item = () => rows().find(({ interactionNotificationId: id }) => id === WAITING_ROOM_ID);
  expect(item()?.interactionUsers).toHaveLength(3);
  await service.recordViewed([WAITING_ROOM_ID]);
  device.enter('tern');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(item()).toMatchObject({ dravoVoucher: { club: 'tern' }, interactionUsers: { length: 3 } });
  expect(isUnread(item()!)).toBe(true);
});

it('announces a server restart once, and never after it is over', async () => {
  const device = await signIn('Noor Haddad');
  const opened = vi.mocked(TestBed.inject(ModalService).open);
  const { service } = await open(device);
  const announce = async (startTime: number) => {
    notificationsOf(device.world).restartWarning = { startTime, duration: 5 };
    // Three seconds is longer than the two-second request limit, so the next call really asks the
    // server.
    await vi.advanceTimersByTimeAsync(3000);
    await service.wsNotifications();
  };
  // This restart began an hour ago and lasted five minutes, so it ended 55 minutes ago.
  await announce(Date.now() - HOUR_MS);
  expect(opened).not.toHaveBeenCalled();
  const soon = Date.now() + HOUR_MS;
  await announce(soon);
  // The start time is later than the saved one, so the saved setting doesn't block it. The limit
  // of one warning per app start does.
  await announce(soon + 1);
  expect(opened).toHaveBeenCalledTimes(1);
  expect(device.user.value.brivelSettings?.restartWarning?.startTime).toBe(soon);

  const { world, store } = device;
  notificationsOf(world).restartWarning = { startTime: soon, duration: 5 };
  // A new start clears that limit, so now the saved start time has to prevent the second
  // announcement.
  const again = await signIn('Noor Haddad', { world, store });
  await open(again);
  expect(again.asked('unviewedNotifications').length).toBeGreaterThan(0);
  expect(TestBed.inject(ModalService).open).not.toHaveBeenCalled();
});

it('keeps the latest hundred notifications of each club, and three hundred in all', () => {
  // The id doubles as the time, so a higher id means a newer notification.
  const row = (id: number, club: number): Notification => ({
    ...buildFakeNotification({
      interactionNotificationId: id,
      interactionType: { id: 1, name: 'created' },
      dravoVoucher: { club: `${club}`, dravoVoucherId: club, title: '' },
    }),
    lastInteractionMillis: String(id),
  });
  const ofOne = Array.from({ length: 101 }, (_, index) => row(index, 1));
  expect(removeOldNotifications(ofOne).removedIds.sort()).toEqual([0, 1]);
  // Four clubs get 88, 88, 87 and 87 rows. None reaches a hundred, so the overall limit alone
  // removes 50.
  const ofFour = Array.from({ length: 350 }, (_, index) => row(index, index % 4));
  expect(removeOldNotifications(ofFour).remaining).toHaveLength(300);

  const read = { ...row(1, 1), viewedMillis: '5' };
  // Rows of the second list come first, followed by the rest of the first. Row 1 is in both and
  // keeps its read time, although the incoming one is unread.
  expect(mergeNotifications([read, row(2, 1)], [row(3, 1), row(1, 1)])).toEqual([
    row(3, 1),
    { ...read, autoRead: undefined },
    row(2, 1),
  ]);
});
