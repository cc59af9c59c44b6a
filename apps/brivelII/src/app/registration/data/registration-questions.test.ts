import { TestBed } from '@angular/core/testing';
import { Environment } from '@common/environment';
import { afterEach, expect, it } from 'vitest';
import { wholeRecord } from '../../../../../server/src/session/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { ClubRegistrationOptionsService } from './club-registration-options.service';

afterEach(() => (Environment.templateClub = ''));

it('lets only who makes the product switch what all clubs are offered', async () => {
  const world = new World();
  const club = { ...world.clubs.get('saltmarsh')!, voucherCode: 'makers', editedRegistrationOptions: 0 };
  world.clubs.set('saltmarsh', club);
  const { enter } = await signIn('Gwenllian Prys-Abercrombie', { world });
  enter('saltmarsh');
  const ros = TestBed.inject(ClubRegistrationOptionsService);
  const offered = async () => (await ros.getClubRegistrationOptions(wholeRecord(club), true)) || [];
  const before = await offered();
  const [{ registrationOptionId }] = before as [(typeof before)[number]];
  const switchOff = () => ros.toggleLive('registrationOptionLive', { registrationOptionId, isLive: false });

  expect(await switchOff()).toBe(false);
  Environment.templateClub = 'makers';
  expect(await switchOff()).toBeUndefined();
  expect(await offered()).toHaveLength(before.length);
  Environment.templateClub = '';
  expect(await offered()).toEqual(before.slice(1));
});
