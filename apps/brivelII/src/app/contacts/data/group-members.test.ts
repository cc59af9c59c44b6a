/*
 * Checks that the question before a removal mentions a family link exactly when there is one. The
 * helper signs in to a prepared club, lets it load under fake timers and starts a removal that is
 * declined. Each case then looks at the text of the question and at the requests that were made.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { firstDefinedValue } from '@common/loadable';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';
import { GroupMembersService } from './group-members.service';

beforeEach(() => vi.useFakeTimers());

/** Removes a member from their first team as an administrator, who answers no. Returns what the alert has asked. */
async function askToRemove(name: string, secondTeamOf?: string) {
  const { world, enter, asked } = await signIn('Gwenllian Prys-Abercrombie');
  const { userAccountId } = world.personNamed(name);
  const member = world.membership('saltmarsh', userAccountId)!;
  const teamId = member.roles[0]!.teamId;
  // A copy of somebody else's role, under its own id, puts the member in a second team.
  if (secondTeamOf) {
    const otherMember = world.membership('saltmarsh', world.personNamed(secondTeamOf).userAccountId)!;
    member.roles = [...member.roles, { ...otherMember.roles[0]!, addressLabelId: 99_999 }];
  }
  const addressBook = TestBed.inject(AddressBookService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  await firstDefinedValue(TestBed.inject(ContactLabelService).currentContactLabels);
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const contact = addressBook.getContactSync(userAccountId)!;
  const removal = TestBed.inject(GroupMembersService).removeMember(contact, teamId);
  // The removal is awaited only after the clock has moved on, because timers it may wait for don't
  // run by themselves here.
  await vi.advanceTimersByTimeAsync(5000);
  await removal;
  // If nothing was asked, header and text are both undefined.
  const [header, message] = confirm.mock.calls[0] ?? [];
  const text = typeof message === 'object' ? message.value : message;
  return { header, text, isRemoved: asked('unLabelUser').length > 0 };
}

it.each([
  { who: 'a father whose only team is that of his child', name: 'Tadhg Hughes', saysSo: true },
  {
    who: 'a father who is also in another team',
    name: 'Tadhg Hughes',
    secondTeamOf: 'Wren Ito',
    saysSo: true,
  },
  { who: 'a player', name: 'Rafa Hughes', saysSo: false },
])('says that $who stays connected to the team: $saysSo', async ({ name, secondTeamOf, saysSo }) => {
  const { text, isRemoved } = await askToRemove(name, secondTeamOf);
  // A missing question fails in every case, because undefined is neither true nor false. The
  // player must therefore be asked too, without the family note.
  expect(text?.includes('contacts.staysConnected')).toBe(saysSo);
  expect(isRemoved).toBe(false);
});
