interface CancelRegistration {
  /** Absent for work that has no request id and so cannot be cancelled. */
  signal?: AbortSignal;
  release(): void;
}

export type UploadCancelRegistry = ReturnType<typeof createUploadCancelRegistry>;

/** One upload starts several operations under its request id; one cancel ends them all. */
export function createUploadCancelRegistry() {
  const running = new Map<unknown, Set<AbortController>>();
  return {
    register(requestId: unknown): CancelRegistration {
      if (typeof requestId !== 'string' || requestId === '') return { release: () => undefined };
      const controller = new AbortController();
      const controllers = (running.get(requestId) ?? new Set()).add(controller);
      running.set(requestId, controllers);
      const release = () => {
        controllers.delete(controller);
        // After a cancel the id may have been taken anew.
        if (controllers.size === 0 && running.get(requestId) === controllers) running.delete(requestId);
      };
      return { signal: controller.signal, release };
    },

    /** Answers how many operations it ended. */
    cancel(requestId: unknown): number {
      const controllers = [...(running.get(requestId) ?? [])];
      running.delete(requestId);
      for (const controller of controllers) controller.abort();
      return controllers.length;
    },
  };
}
