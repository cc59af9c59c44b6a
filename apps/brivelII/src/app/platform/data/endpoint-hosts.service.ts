import { Service } from '@angular/core';
import { Environment } from '@common/environment';

/** Finds out from the page's address whether this deployment of the app has its own server. */
@Service()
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
