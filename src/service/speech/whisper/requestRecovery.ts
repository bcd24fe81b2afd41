interface FailedRequest {
  /** Only a broken connection speaks of a dead server. */
  connectionError: boolean;
  stopRequested: boolean;
}

/** Only a server that has ended is started again, never one that merely refused a request. */
export const shouldReplaceAfterRequestError = (
  facts: FailedRequest & { startedSince: boolean; exited: boolean },
): boolean => facts.connectionError && !facts.stopRequested && !facts.startedSince && facts.exited;

/** A server of another model must not answer. */
export const shouldRetryAfterServerReplaced = (
  facts: FailedRequest & { ready: boolean; sameModel: boolean },
): boolean => facts.connectionError && !facts.stopRequested && facts.ready && facts.sameModel;
