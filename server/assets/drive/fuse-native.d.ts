/** The part of the optional package `fuse-native` that mounts a drive. */
declare module "fuse-native" {
  type Done = (error: Error | null) => void;

  export default class Fuse {
    /** Detaches whatever is mounted at a path; the drives call it, too. */
    static unmount: (path: string, done: Done) => void;
    constructor(mountPoint: string, operations: object, options: { mkdir: boolean; timeout: false });
    mount(done: Done): void;
    unmount(done: Done): void;
  }
}
