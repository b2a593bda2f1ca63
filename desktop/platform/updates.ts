/** Reads the release feed, downloads an update when it is asked to, and starts its installer. Never acts by itself. */
export interface UpdateComponent {
  /** The feed's newest version, or null when there is no feed. Also reports to the listeners. */
  check(): Promise<UpdateInfo | null>;
  download(): Promise<void>;
  /** Ends the program and installs. Fails when the installer can't be started. */
  install(options: InstallOptions): Promise<void>;
  listen(listeners: UpdateListeners): void;
}

export interface InstallOptions {
  /** True: the installer shows no window. */
  silent: boolean;
  /** Whether the new version starts when it is installed. */
  restart: boolean;
}

export interface UpdateListeners {
  onFound(update: UpdateInfo): void;
  onDownloaded(update: DownloadedUpdate): void;
}

export interface UpdateInfo {
  version: string;
  releaseDate?: string;
}

export interface DownloadedUpdate extends UpdateInfo {
  downloadedFile?: string;
}
