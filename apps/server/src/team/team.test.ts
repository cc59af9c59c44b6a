import { DAY_MS } from '@common/time';
import type { ContactAddress } from '@common/wire/contacts';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { requestSender } from '../testing/asking';
import { World } from '../world';

it('invents no step counts for a new member', async () => {
  const world = new World();
  const { userAccountId } = world.addAccount({
    firstName: 'Ana',
    lastName: 'Roca',
    email: 'ana@mail.example',
  });
  const { addressId } = world.joinClub('saltmarsh', userAccountId);
  directoryOf(world).addresses.set(addressId, { fitnessLeagueOptIn: 1 } as ContactAddress);
  const yesterday = Date.now() - DAY_MS;
  const asked = { activityDates: [yesterday], userAccountIds: [userAccountId] };
  const answer = () => requestSender(world)('Ana Roca', 'findFitnessActivity', asked);
  expect(await answer()).toEqual({ userFitnessActivity: [{ userAccountId, fitnessActivity: [] }] });
});

it('assigns steps to the right days after a week abroad, and over a whole year in New Zealand', async () => {
  const world = new World();
  const { userAccountId } = world.personNamed('Maëlle Kowalczyk');
  const ask = requestSender(world);
  const midnights = (zone: string, days: number) => {
    const today = DateTime.now().setZone(zone).startOf('day');
    return Array.from({ length: days }, (_, ago) => today.minus({ days: ago + 1 }).toMillis());
  };
  const found = async (sent: number[], asked: number[]) => {
    const fitnessActivities = sent.map((activityDate, index) => ({
      userAccountId,
      activityDate,
      finderDate: '',
      steps: index + 1,
      minutes: 0,
      calories: 0,
      syncTime: 0,
    }));
    await ask('Maëlle Kowalczyk', 'recordFitnessActivity', { fitnessActivities });
    const request = { activityDates: asked, userAccountIds: [userAccountId] };
    const { userFitnessActivity } = await ask('Maëlle Kowalczyk', 'findFitnessActivity', request);
    return userFitnessActivity[0]?.fitnessActivity.map(({ activityDate, steps }) => [activityDate, steps]);
  };
  const home = midnights('Europe/London', 7);
  expect(await found(midnights('Europe/Athens', 7), home)).toEqual(
    home.map((day, index) => [day, index + 1]),
  );
  const year = midnights('Pacific/Auckland', 365);
  expect(await found(year, year)).toEqual(year.map((day, index) => [day, index + 1]));
});

it('shares a child’s steps with its team only while the family agrees, and never its sleep', async () => {
  const world = new World();
  const ask = requestSender(world);
  const { userAccountId } = world.personNamed('Imogen Park');
  const { addressId, roles } = world.membership('saltmarsh', userAccountId)!;
  const { teamId } = roles[0]!;
  const team = labelsOf(world, 'saltmarsh').find(({ contactLabelId }) => contactLabelId === teamId)!;
  directoryOf(world).labels.set(teamId, { ...team, fitnessLeague: Date.now() });
  const takesPart = (who: string, isTakingPart: boolean) => {
    const address = isTakingPart
      ? { fitnessLeagueOptIn: Date.now(), fitnessLeagueOptOut: -1 }
      : { fitnessLeagueOptIn: -1, fitnessLeagueOptOut: Date.now() };
    const { addressBookId } = world.clubs.get('saltmarsh')!;
    const updateFields = { address };
    return ask(who, 'updateProfile', {
      addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields,
    });
  };
  const activityDate = DateTime.now().startOf('day').toMillis();
  const summary = [{ sleep: { duration: 25_200_000, calories: 0, distance: 0 } }];
  const day = { userAccountId, activityDate, finderDate: '', steps: 8000, minutes: 40, calories: 300 };
  await ask('Imogen Park', 'recordFitnessActivity', {
    fitnessActivities: [{ ...day, summary, syncTime: 0 }],
  });
  const seenBy = async (who: string) => {
    const request = { activityDates: [activityDate], userAccountIds: [userAccountId] };
    const { userFitnessActivity } = await ask(who, 'findFitnessActivity', request);
    return userFitnessActivity[0]?.fitnessActivity.map((activity) => [activity.steps, activity.summary]);
  };

  await takesPart('Grace Park', true);
  expect(await seenBy('Grace Park')).toEqual([[8000, summary]]);
  expect(await seenBy('Umar Campbell')).toEqual([[8000, undefined]]);
  // Somebody who is blocked mustn’t learn when she was out running.
  const contactsFilter = { blockedUserAccountIds: [world.personNamed('Umar Campbell').userAccountId] };
  const imogen = world.personNamed('Imogen Park');
  Object.assign(imogen, { brivelSettings: { ...imogen.brivelSettings, contactsFilter } });
  expect(await seenBy('Umar Campbell')).toBeUndefined();
  Object.assign(imogen, { brivelSettings: {} });

  await takesPart('Grace Park', false);
  await takesPart('Oluwaseun Adébáyò-Fairweather', true).catch(() => undefined);
  await expect(takesPart('Imogen Park', true)).rejects.toThrow('Only your parent');
  expect(await seenBy('Umar Campbell')).toBeUndefined();
});
