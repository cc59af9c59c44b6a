/*
 * Checks who may put a child on a team of adults, and when a team counts as one. Each test
 * arranges roles, guardians or birthdays directly in a new world, then sends `labelUser` requests
 * as a manager and looks only at whether they were allowed.
 */
import type { Method, Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { defaultRoles } from '../contacts/state';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';

const club = 'saltmarsh';
const administrator = 'Gwenllian Prys-Abercrombie';
const managerOfMen = 'Mateusz Łuczak';
const coach = 'Oluwaseun Adébáyò-Fairweather';
const child = 'Imogen Park';

/**
 * `addPlayer` turns every failure into false, whatever its reason. So each test needs a case that
 * is allowed, or a setup in which nothing else can fail.
 */
function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const send = requestSender(world);
  const ask = <M extends Method>(name: string, method: M, fields: object) =>
    send(name, method, completeRequest(method, fields) as Request<M>);
  const { clubRoleId } = defaultRoles.find(({ isPlayer }) => isPlayer)!;
  /** Adds a member to a team, and returns whether this was allowed. */
  const addPlayer = (manager: string, name: string, contactLabelId: number) =>
    ask(manager, 'labelUser', { targetUserId: id(name), contactLabelId, clubRoleId }).then(
      () => true,
      () => false,
    );
  const managedTeamOf = (name: string) =>
    world.membership(club, id(name))!.roles.find(({ isManager }) => isManager)!.teamId;
  return { world, id, addPlayer, managedTeamOf };
}

it.each([
  [managerOfMen, false],
  [coach, true],
  [administrator, true],
])('lets %s add a child to a team of adults: %s', async (name, isAllowed) => {
  const { world, id, addPlayer, managedTeamOf } = setUp();
  const teamId = managedTeamOf(managerOfMen);
  // The coach now manages the men's team as well, so he differs from its other manager only in
  // being the child's coach.
  world.assignToTeam(world.membership(club, id(coach))!, teamId, 'Manager');
  expect(await addPlayer(name, child, teamId)).toBe(isAllowed);
});

it.each([
  [11, false],
  [16, true],
])('lets the coach of 16- to 19-year-olds add a child aged %s: %s', async (age, isAllowed) => {
  const { world, id, addPlayer } = setUp();
  const birthdayAt = (years: number) => `01/01/${new Date().getFullYear() - years}`;
  const { teamId } = world.addTeam({ club, name: 'Under 20 Gulls', kind: 'team', parentId: 0 });
  world.assignToTeam(world.membership(club, id(managerOfMen))!, teamId, 'Manager');
  // The players are 17, 18 and 19. For a child of 11, the minimum age stays 18, and two of three
  // reach it, so this is a team of adults. For one of 16, it is 20, which nobody reaches, so the
  // child may join.
  for (const [index, name] of ['Wren Ito', 'Bo Li', 'Tomasz Quill'].entries()) {
    world.personNamed(name).dob = birthdayAt(17 + index);
    world.assignToTeam(world.membership(club, id(name))!, teamId, 'Player');
  }
  world.personNamed(child).dob = birthdayAt(age);
  expect(await addPlayer(managerOfMen, child, teamId)).toBe(isAllowed);
});

it('lets a father who manages a team of men add his own child', async () => {
  const { world, id, addPlayer, managedTeamOf } = setUp();
  // He isn't her coach, so being her guardian is what allows it.
  world.membership(club, id(child))!.namedGuardianIds.push(id(managerOfMen));
  expect(await addPlayer(managerOfMen, child, managedTeamOf(managerOfMen))).toBe(true);
});

it('lets a coach fill a new team with children of other teams, and with adults', async () => {
  const { world, id, addPlayer, managedTeamOf } = setUp();
  const { teamId } = world.addTeam({ club, name: 'Under 10 Terns', kind: 'team', parentId: 0 });
  world.assignToTeam(world.membership(club, id(managerOfMen))!, teamId, 'Manager');
  // The child comes first, while the team is empty: 0 of 0 players isn't a majority of adults.
  for (const name of [child, 'Sami Haddad', 'Tomasz Quill']) {
    expect(await addPlayer(managerOfMen, name, teamId)).toBe(true);
  }
  expect(await addPlayer(managerOfMen, 'Tomasz Quill', managedTeamOf(managerOfMen))).toBe(true);
});
