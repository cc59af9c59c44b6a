import { TestBed } from '@angular/core/testing';
import type { ClubRecord } from '@common/wire/session';
import { ClubService, noClub } from './data/club.service';

/** Makes a club the current one in a test, as a sign-in or a change of the club does. */
export function enterClub(code: string, fields: Partial<ClubRecord> = {}): void {
  const clubs = TestBed.inject(ClubService);
  const known = clubs.getClubs().filter(({ club }) => club !== code);
  const addressBookId = known.length + 1;
  clubs.nextAllClubs(
    [...known, { ...noClub, club: code, addressBookId, dravoVoucherId: addressBookId, ...fields }],
    code,
  );
}
