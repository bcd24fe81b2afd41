/** Core Audio has no command-line tool, so PowerShell compiles the few calls that it takes. */
const WINDOWS_DEFAULT_INPUT_SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Text;

[StructLayout(LayoutKind.Sequential)]
public struct PropertyKey { public Guid Format; public int Id; }

[StructLayout(LayoutKind.Sequential)]
public struct PropertyValue { public long Kind; public IntPtr Text; public IntPtr Rest; }

[ComImport, Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IPropertyStore {
  void GetCount(out int count);
  void GetAt(int index, out PropertyKey key);
  void GetValue(ref PropertyKey key, out PropertyValue value);
}

[ComImport, Guid("D666063F-1587-4E43-81F1-B948E807363F"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IDevice {
  void Activate(ref Guid type, int context, IntPtr options, out IntPtr instance);
  void OpenPropertyStore(int access, out IPropertyStore store);
  void GetId([MarshalAs(UnmanagedType.LPWStr)] out string id);
}

[ComImport, Guid("A95664D2-9614-4F35-A746-DE8DB63617E6"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IDeviceEnumerator {
  void EnumAudioEndpoints(int flow, int states, out IntPtr devices);
  void GetDefaultAudioEndpoint(int flow, int role, out IDevice device);
}

[ComImport, Guid("BCDE0395-E52F-467C-8E3D-C4579291692E")]
public class DeviceEnumerator { }

public static class DefaultInput {
  const int Capture = 1, Console = 0, Read = 0;

  public static string Describe() {
    IDevice device;
    string id;
    IPropertyStore store;
    PropertyValue name;
    ((IDeviceEnumerator)new DeviceEnumerator()).GetDefaultAudioEndpoint(Capture, Console, out device);
    device.GetId(out id);
    device.OpenPropertyStore(Read, out store);
    var friendlyName = new PropertyKey { Format = new Guid("A45C254E-DF1C-4EFD-8020-67D146A850E0"), Id = 14 };
    store.GetValue(ref friendlyName, out name);
    return "{\\"name\\":" + Quote(Marshal.PtrToStringUni(name.Text)) + ",\\"id\\":" + Quote(id) + "}";
  }

  // Letters outside ASCII would depend on the code page of the console
  static string Quote(string text) {
    var json = new StringBuilder("\\"");
    foreach (char letter in text ?? "") {
      if (letter == '"' || letter == '\\\\') json.Append('\\\\').Append(letter);
      else if (letter < ' ' || letter > '~') json.Append("\\\\u").Append(((int)letter).ToString("x4"));
      else json.Append(letter);
    }
    return json.Append('"').ToString();
  }
}
'@
[DefaultInput]::Describe()
`;

export const WINDOWS_DEFAULT_INPUT_ARGS = [
  '-NoLogo',
  '-NoProfile',
  '-NonInteractive',
  '-Command',
  WINDOWS_DEFAULT_INPUT_SCRIPT,
];
