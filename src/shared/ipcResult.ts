/** Optional failure fields that many answers carry. */
export interface IpcFailureMetadata {
  error?: string;
  code?: string;
}

/** How a request that can be refused answers. Windows show `messageKey`'s translation where there is one, else `error`. */
export interface IpcResult extends IpcFailureMetadata {
  success: boolean;
  messageKey?: string;
  /** See `ErrorDetails`. */
  messageParams?: Readonly<Record<string, unknown>>;
}
