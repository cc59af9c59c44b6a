import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';

/** Recognises deployments with a server of their own by the page's address. */
@Injectable({ providedIn: 'root' })
export class EndpointHostsService {
  isTarnikApp(): boolean {
    return location.pathname.startsWith('/tarnik');
  }

  getTarnikHost(): string {
    return Environment.tarnikHost;
  }

  isTestInstanceApp(): boolean {
    return location.pathname.startsWith('/test-instance');
  }

  getTestInstanceHost(): string {
    return Environment.testInstanceHost;
  }

  isTestInstance(): boolean {
    return location.origin === Environment.testInstanceHost;
  }
}
