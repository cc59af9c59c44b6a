import { TestBed } from '@angular/core/testing';
import type { ClubRecord } from '@common/wire/session';
import { ClubService, noClub } from './data/club.service';

/** For tests of services: makes a club current, as signing in or switching does. */
export function enterClub(code: string, fields: Partial<ClubRecord> = {}): void {
  const clubs = TestBed.inject(ClubService);
  const known = clubs.getClubs().filter(({ club }) => club !== code);
  const addressBookId = known.length + 1;
  clubs.nextAllClubs(
    [...known, { ...noClub, club: code, addressBookId, dravoVoucherId: addressBookId, ...fields }],
    code,
  );
}
