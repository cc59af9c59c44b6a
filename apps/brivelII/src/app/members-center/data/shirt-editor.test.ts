/*
 * Takes the editor through choosing a field, typing and saving, with stubs for the services around
 * it. The stubs make one save fail, so the test can check which changes are stored, kept or
 * dropped.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { Contact } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { MembersTableService } from './members-table.service';
import { ShirtEditorService } from './shirt-editor.service';

const member = (userAccountId: number) =>
  ({ userAccountId, address: { addressId: userAccountId, addressBookId: 1 } }) as Contact;

it('saves the other members if one has left the club, and keeps that member’s number visible', async () => {
  const members = [1, 2, 3].map(member);
  const saved: number[] = [];
  // `saveMember` only checks whether the result is truthy: false stands for a refusal, and a list
  // for success.
  const updateProfileFields = vi.fn(async ({ targetUserAccountId: id }: { targetUserAccountId: number }) => {
    if (id === 1) return false;
    saved.push(id);
    return [member(id)];
  });
  // For member 1 nothing is found, so `saveMember` falls back to the listed member and still sends
  // the request.
  const readContact = async (id: number) => (id === 1 ? undefined : member(id));
  TestBed.configureTestingModule({
    providers: [
      ShirtEditorService,
      { provide: AddressBookService, useValue: { requestContact: readContact, updateProfileFields } },
      { provide: AlertsService, useValue: { ask: async () => 'shirtNo' } },
      { provide: LoaderService, useValue: { withLoader: (work: () => Promise<unknown>) => work() } },
      { provide: LanguageService, useValue: {} },
      { provide: ToastService, useValue: {} },
      {
        provide: MembersTableService,
        useValue: { allMembers: () => members, tableMemberOf: () => () => ({ position: undefined }) },
      },
    ],
  });
  const editor = TestBed.inject(ShirtEditorService);
  await editor.chooseFieldToEdit();
  // The stored value is empty, so '7' counts as a change for all four. Member 4 isn't in the
  // table.
  for (const one of [...members, member(4)]) {
    editor.changeValue(one, '7');
  }
  await editor.saveShirtNumbers.run();
  expect(saved).toEqual([2, 3]);
  // Of four changes, the one for member 4 is dropped before saving, and 2 and 3 are removed once
  // stored. The one left keeps the column in edit mode.
  expect([editor.editedField(), editor.changeCount()]).toEqual(['shirtNo', 1]);
});
