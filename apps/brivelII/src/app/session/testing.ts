import { TestBed } from '@angular/core/testing';
import type { ClubRecord } from '@common/wire/session';
import { ClubService, noClub } from './data/club.service';

/** Makes a club the current one in a test, as a sign-in or a change of the club does. */
export function enterClub(code: string, fields: Partial<ClubRecord> = {}): void {
  const clubService = TestBed.inject(ClubService);
  const otherClubs = clubService.getClubs().filter(({ club }) => club !== code);
  const id = otherClubs.length + 1;
  const newClub = { ...noClub, club: code, addressBookId: id, dravoVoucherId: id, ...fields };
  clubService.nextAllClubs([...otherClubs, newClub], code);
}
