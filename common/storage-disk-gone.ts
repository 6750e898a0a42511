/** What the server answers, and notes of each unit of an import, while the storage folder's disk isn't there. */
export const STORAGE_DISK_GONE = "The disk of the storage folder is gone. Connect it again, and repeat this.";
