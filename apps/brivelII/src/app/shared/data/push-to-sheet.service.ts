import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { withoutCredentials } from '@app/platform/data/urls';
import { App } from '@capacitor/app';
import { Capacitor } from '@capacitor/core';
import { Environment } from '@common/environment';

interface SheetReport {
  spreadsheetId: string;
  /** The cells of the new row, from left to right. */
  cellData: (string | number)[];
}

/** Reports unusual problems to Brivel's developers, by adding rows to a spreadsheet. */
@Service()
export class PushToSheetService {
  private readonly router = inject(Router);

  /** Adds a row, with the time and the version of the app in its first cells. Errors are ignored. */
  async pushToSheet({ spreadsheetId, cellData }: SheetReport): Promise<void> {
    if (!cellData.length) return;
    const version = Capacitor.isNativePlatform() ? (await App.getInfo()).version : 'web';
    const report: SheetReport = {
      spreadsheetId,
      cellData: [new Date().toISOString(), version, ...cellData],
    };
    fetch(`${Environment.webHost}/brivel/PushToSheet.do`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(report),
    }).catch(() => undefined);
  }

  /** Reports that a club's teams and groups contain each other in a circle. */
  clubStructureError(user: string, club: string): void {
    const cellData = [
      user || 'No user',
      club || 'No club',
      withoutCredentials(this.router.url),
      navigator.userAgent,
    ];
    void this.pushToSheet({ spreadsheetId: Environment.sheets.BrivelClubStructureError, cellData });
  }
}
