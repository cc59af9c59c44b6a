import { eventStart } from '@common/events';
import { fullName } from '@common/members';
import { DAY_MS, MINUTE_MS } from '@common/time';
import { Dice } from '../demo/tools';
import { eventsOf } from '../events/state';
import type { World } from '../world';
import type { StoredCheckIn } from './locations';

const visitors = [
  ['Agnieszka Łuczak', '07700 900417', 'agnieszka@visitor.example'],
  ['Tom Pettifer', '07700 900358', ''],
  ['María José Ibáñez de la Torre', '07700 900221', 'mariajose@visitor.example'],
  ['Dev Chandrasekaran', '07700 900604', 'dev@visitor.example'],
] as const;

/** Makes up who was at the club’s venues in the last two weeks. */
export function demoCheckIns(world: World, club: string): StoredCheckIn[] {
  const dice = new Dice(24);
  const events = [...eventsOf(world)(club).values()].filter(
    (event) =>
      event.locationAddress?.kestroUrl &&
      eventStart(event) < Date.now() &&
      eventStart(event) > Date.now() - 14 * DAY_MS,
  );
  return events
    .flatMap((event) => {
      const arrival = () => eventStart(event) - dice.between(1, 40) * MINUTE_MS;
      const place = {
        eventFixtureId: event.eventFixtureId,
        venueName: event.locationAddress?.venueName ?? '',
        addressId: event.locationAddress?.addressId,
        symptomFree: true,
        riskAware: true,
      };
      const members = world
        .demoMembers(club)
        .filter(({ roles }) => roles.some(({ teamId }) => event.contactLabelIds.includes(teamId)))
        .filter(() => dice.chance(0.35))
        .flatMap(({ userAccountId }): StoredCheckIn[] => {
          const account = world.accounts.get(userAccountId);
          if (!account) return [];
          const number = account.mobiles[0]?.number ?? '';
          const isSelf = dice.chance(0.7);
          return [
            {
              ...place,
              userAccountId,
              name: fullName(account),
              email: account.email,
              number,
              mobileNumber: number,
              checkInTime: arrival(),
              selfCheckIn: isSelf,
              managerCheckIn: !isSelf && dice.chance(0.5),
              checkInType: 'APP',
            },
          ];
        });
      const [name, number, email] = dice.pick(visitors);
      const visitor: StoredCheckIn = {
        ...place,
        userAccountId: 0,
        name,
        number,
        mobileNumber: number,
        email,
        checkInTime: arrival(),
        clubMarketing: !!email && dice.chance(0.6),
        selfCheckIn: true,
        managerCheckIn: false,
        checkInType: 'WEB',
      };
      return [...members, visitor];
    })
    .sort((one, other) => one.checkInTime - other.checkInTime);
}
