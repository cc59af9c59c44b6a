import { Service } from '@angular/core';
import type { TeamRegistrationData } from '@common/wire/registration';

/** Stores the club or team that a person wants to join while they go through several pages. */
@Service()
export class TeamDataService {
  teamCode = '';
  teamData?: TeamRegistrationData;
}
