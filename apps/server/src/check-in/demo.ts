/*
 * Invents the check-ins that a club starts with; checkInsOf calls it when it has none stored for
 * the club yet. Each recent event at a venue with a check-in code gets some members of the invited
 * teams and one visitor, all arriving shortly before the start. One dice object is handed through
 * the helpers for all random choices.
 */
import { eventStart } from '@common/events';
import { fullName } from '@common/members';
import { DAY_MS, MINUTE_MS } from '@common/time';
import { Dice } from '../demo/tools';
import { eventsOf, type StoredEvent } from '../events/state';
import type { Member, World } from '../world';
import type { StoredCheckIn } from './locations';

const visitors = [
  ['Agnieszka Łuczak', '07700 900417', 'agnieszka@visitor.example'],
  ['Tom Pettifer', '07700 900358', ''],
  ['María José Ibáñez de la Torre', '07700 900221', 'mariajose@visitor.example'],
  ['Dev Chandrasekaran', '07700 900604', 'dev@visitor.example'],
] as const;

const DAYS_WITH_CHECK_INS = 14;

/** Makes up the check-ins at the club’s venues in the last two weeks. */
export function demoCheckIns(world: World, club: string): StoredCheckIn[] {
  const dice = new Dice(24);
  const hasCheckIns = (event: StoredEvent) => {
    const start = eventStart(event);
    // Events that haven't started yet are left out, so every invented arrival lies in the past.
    const isRecent = start < Date.now() && start > Date.now() - DAYS_WITH_CHECK_INS * DAY_MS;
    return isRecent && !!event.locationAddress?.kestroUrl;
  };
  const events = [...eventsOf(world)(club).values()].filter(hasCheckIns);
  const checkIns = events.flatMap((event) => [
    ...demoMemberCheckIns(world, club, event, dice),
    demoVisitorCheckIn(event, dice),
  ]);
  // Arrivals are random within an event, so the rows need sorting. New check-ins are pushed at the
  // end and thus continue the order of time.
  return checkIns.sort((one, other) => one.checkInTime - other.checkInTime);
}

function demoMemberCheckIns(world: World, club: string, event: StoredEvent, dice: Dice): StoredCheckIn[] {
  const isInTeam = ({ roles }: Member) => roles.some(({ teamId }) => event.contactLabelIds.includes(teamId));
  const presentMembers = world
    .demoMembers(club)
    .filter(isInTeam)
    .filter(() => dice.chance(0.35));
  // Members without an account are skipped, since name, email and number come from it.
  return presentMembers.flatMap(({ userAccountId }): StoredCheckIn[] => {
    const account = world.accounts.get(userAccountId);
    if (!account) return [];

    const number = account.mobiles[0]?.number ?? '';
    // About 70% check themselves in. A manager does it for half of the others, about 15%, and the
    // last 15% have neither flag.
    const isSelfCheckIn = dice.chance(0.7);
    return [
      {
        ...venueFieldsOf(event),
        userAccountId,
        name: fullName(account),
        email: account.email,
        number,
        mobileNumber: number,
        checkInTime: arrivalTime(event, dice),
        selfCheckIn: isSelfCheckIn,
        managerCheckIn: !isSelfCheckIn && dice.chance(0.5),
        checkInType: 'APP',
      },
    ];
  });
}

/**
 * The id 0 marks a visitor. Only those with an email address can have agreed to marketing.
 */
function demoVisitorCheckIn(event: StoredEvent, dice: Dice): StoredCheckIn {
  const [name, number, email] = dice.pick(visitors);
  return {
    ...venueFieldsOf(event),
    userAccountId: 0,
    name,
    number,
    mobileNumber: number,
    email,
    checkInTime: arrivalTime(event, dice),
    clubMarketing: !!email && dice.chance(0.6),
    selfCheckIn: true,
    managerCheckIn: false,
    checkInType: 'WEB',
  };
}

function arrivalTime(event: StoredEvent, dice: Dice): number {
  const minutesBeforeStart = dice.between(1, 40);
  // For a start at 18:00 and 15 minutes, the arrival is 17:45.
  return eventStart(event) - minutesBeforeStart * MINUTE_MS;
}

/**
 * There is no startedAt, so a sent form never overwrites a demo row.
 */
const venueFieldsOf = ({ eventFixtureId, locationAddress }: StoredEvent) => ({
  eventFixtureId,
  venueName: locationAddress?.venueName ?? '',
  addressId: locationAddress?.addressId,
  symptomFree: true,
  riskAware: true,
});
