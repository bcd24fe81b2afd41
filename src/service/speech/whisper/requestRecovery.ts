interface FailedRequest {
  /** Only a broken connection speaks of a dead server. */
  connectionError: boolean;
  stopRequested: boolean;
}

/** A processor server is never restarted because of a failed request, nor is a graphics server that merely refused one. */
export const shouldFallbackToCpuAfterRequestError = (
  facts: FailedRequest & { gpuServer: boolean; startedSince: boolean; exited: boolean },
): boolean =>
  facts.connectionError && facts.gpuServer && !facts.stopRequested && !facts.startedSince && facts.exited;

/** A server of another model must not answer. */
export const shouldRetryAfterServerReplaced = (
  facts: FailedRequest & { ready: boolean; sameModel: boolean },
): boolean => facts.connectionError && !facts.stopRequested && facts.ready && facts.sameModel;
