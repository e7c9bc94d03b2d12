/** Where old versions kept the download statuses of modules. Only the migration reads it. */
export const qxCoreCourseModulesStore = 'course_modules'
